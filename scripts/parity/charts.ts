/** Test pictures made by arithmetic alone: every machine starts from the same pixels. */

export interface Canvas {
  width: number;
  height: number;
  /** 3 bytes a pixel, row by row. */
  rgb: Uint8Array<ArrayBuffer>;
}

export type Tier = 'A' | 'B' | 'C';

export interface Chart {
  id: string;
  build: () => Canvas;
  tier: Tier;
  hasReference?: boolean;
  iccProfile?: string;
  note?: string;
}

type Colour = readonly [number, number, number];

export const CHART_BG = 128;

/** The nominal colours of a classic reference card, in its reading order. */
export const REFERENCE_PATCHES_24: readonly Colour[] = [
  [115, 82, 68], [194, 150, 130], [98, 122, 157], [87, 108, 67], [133, 128, 177], [103, 189, 170],
  [214, 126, 44], [80, 91, 166], [193, 90, 99], [94, 60, 108], [157, 188, 64], [224, 163, 46],
  [56, 61, 150], [70, 148, 73], [175, 54, 60], [231, 199, 31], [187, 86, 149], [8, 133, 161],
  [243, 243, 242], [200, 200, 200], [160, 160, 160], [122, 122, 121], [85, 85, 85], [52, 52, 52],
]; // prettier-ignore

/** From light to medium, with a warm undertone. */
const SKIN_TONES: readonly Colour[] = [
  [245, 224, 210], [238, 213, 196], [232, 203, 183], [226, 193, 171],
  [219, 182, 158], [212, 171, 146], [205, 161, 135], [198, 151, 124],
  [190, 141, 114], [182, 131, 104], [174, 121, 95], [166, 112, 86],
]; // prettier-ignore

function makeCanvas(width: number, height: number, fill = CHART_BG): Canvas {
  return { width, height, rgb: new Uint8Array(3 * width * height).fill(fill) };
}

function fillRect(
  { width, height, rgb }: Canvas,
  x0: number,
  y0: number,
  w: number,
  h: number,
  colour: Colour,
) {
  for (let y = Math.max(0, y0); y < Math.min(height, y0 + h); y++)
    for (let x = Math.max(0, x0); x < Math.min(width, x0 + w); x++) rgb.set(colour, 3 * (y * width + x));
}

export function patchGrid({
  cols,
  rows,
  patch = 96,
  gap = 16,
  margin = 24,
}: {
  cols: number;
  rows: number;
  patch?: number;
  gap?: number;
  margin?: number;
}) {
  const edge = (count: number) => 2 * margin + count * patch + (count - 1) * gap;
  const centers = Array.from({ length: cols * rows }, (_, index) => ({
    index,
    x: margin + (index % cols) * (patch + gap),
    y: margin + Math.floor(index / cols) * (patch + gap),
    w: patch,
    h: patch,
  }));
  return { width: edge(cols), height: edge(rows), patch, gap, margin, centers };
}

function patchChart(colours: readonly Colour[], cols: number, rows: number) {
  const grid = patchGrid({ cols, rows });
  const canvas = makeCanvas(grid.width, grid.height);
  for (const { index, x, y, w, h } of grid.centers)
    if (colours[index]) fillRect(canvas, x, y, w, h, colours[index]);
  return { ...canvas, grid };
}

export const patches24Chart = () => patchChart(REFERENCE_PATCHES_24, 6, 4);

export const grayRamp21Chart = () =>
  patchChart(
    Array.from({ length: 21 }, (_, i) => {
      const value = Math.round((i / 20) * 255);
      return [value, value, value] as const;
    }),
    7,
    3,
  );

export const skinToneChart = () => patchChart(SKIN_TONES, 4, 3);

export function hslToRgb8(h: number, s: number, l: number): Colour {
  const c = (1 - Math.abs(2 * l - 1)) * s;
  const hue = (((h % 360) + 360) % 360) / 60;
  const x = c * (1 - Math.abs((hue % 2) - 1));
  const sectors: Colour[] = [[c, x, 0], [x, c, 0], [0, c, x], [0, x, c], [x, 0, c], [c, 0, x]]; // prettier-ignore
  const [r, g, b] = sectors[Math.floor(hue)];
  // Added last, as one sum: another order would round otherwise at halves.
  const m = l - c / 2;
  const byte = (value: number) => Math.min(255, Math.max(0, Math.round((value + m) * 255)));
  return [byte(r), byte(g), byte(b)];
}

/** All hues side by side, so that a fault of one hue band shows as an upright stripe. */
export function hueSweepChart() {
  const rowHeight = 64;
  const combos = [1, 0.75, 0.5, 0.25].flatMap((s) => [0.35, 0.5, 0.65].map((l) => ({ s, l })));
  const canvas = makeCanvas(3 * 360, rowHeight * combos.length);
  combos.forEach(({ s, l }, row) => {
    for (let h = 0; h < 360; h++) fillRect(canvas, 3 * h, row * rowHeight, 3, rowHeight, hslToRgb8(h, s, l));
  });
  return { ...canvas, combos, rowHeight };
}

/** What tools that look at neighbours stumble over. Large enough for the engine to share the work among threads. */
export function highFrequencyChart(): Canvas {
  const canvas = makeCanvas(1152, 960, 0);
  const { width, height } = canvas;
  const band = height / 4;
  for (let x = 0; x < width; x += 2) fillRect(canvas, x, 0, 1, band, [255, 255, 255]);
  for (let y = band; y < 2 * band; y++) {
    const period = [2, 4, 8, 16][Math.floor(((y - band) / band) * 4)];
    const value = Math.floor(y / (period / 2)) % 2 === 0 ? 235 : 20;
    fillRect(canvas, 0, y, width, 1, [value, value, value]);
  }
  const colours: Colour[] = [[255, 0, 0], [0, 255, 0], [0, 0, 255], [255, 255, 0], [0, 255, 255], [255, 0, 255]]; // prettier-ignore
  colours.forEach((colour, i) => fillRect(canvas, (i * width) / 6, 2 * band, width / 6, band, colour));
  fillRect(canvas, 0, 3 * band, width, band, [CHART_BG, CHART_BG, CHART_BG]);
  for (let y = 3 * band + 8; y < height - 8; y += 16)
    for (let x = 8; x < width - 8; x += 16) fillRect(canvas, x, y, 1, 1, [255, 255, 255]);
  return canvas;
}

export const CHARTS: readonly Chart[] = [
  { id: 'patches24', build: patches24Chart, tier: 'A', hasReference: true },
  { id: 'grayramp21', build: grayRamp21Chart, tier: 'A' },
  { id: 'skintone12', build: skinToneChart, tier: 'A' },
  { id: 'huesweep', build: hueSweepChart, tier: 'A' },
  { id: 'highfreq', build: highFrequencyChart, tier: 'A' },
  {
    id: 'patches24_p3',
    build: patches24Chart,
    tier: 'B',
    iccProfile: 'p3',
    note: '带 Display P3 标记，用于验证解码侧 ICC 转换（两端 libvips/lcms 不同，属 Tier B）',
  },
];
