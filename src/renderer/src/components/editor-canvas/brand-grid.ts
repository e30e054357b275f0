export interface FaceHole {
  cx: number;
  cy: number;
  rx: number;
  ry: number;
}

export type BrandGridDensity = 'light' | 'medium';

interface Look {
  fontSize: number;
  step: number;
  rowSpacing: number;
  fill: string;
  outline: string;
}

const LABEL = 'Orvane Tavio';
/** A larger layer shows a stretched drawing. */
const MAX_DRAW_EDGE = 2048;
const MAX_PIXEL_RATIO = 2;
const SLANT = (-28 * Math.PI) / 180;
const FONTS = '"PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", sans-serif';

const LOOKS: Record<BrandGridDensity, Look> = {
  light: {
    fontSize: 13,
    step: 320,
    rowSpacing: 210,
    fill: 'rgb(255 255 255 / 10%)',
    outline: 'rgb(0 0 0 / 5%)',
  },
  medium: {
    fontSize: 14,
    step: 280,
    rowSpacing: 180,
    fill: 'rgb(255 255 255 / 13%)',
    outline: 'rgb(0 0 0 / 7%)',
  },
};

export interface BrandGridLayout {
  width: number;
  height: number;
  /** From layout pixels to the drawing's own. */
  fit: number;
  fontSize: number;
  labels: { x: number; y: number }[];
}

/** Where the labels of a layer of this size stand; null for one too small to hold any. */
export function layOutBrandGrid(
  layerWidth: number,
  layerHeight: number,
  density: BrandGridDensity,
  faces: readonly FaceHole[],
): BrandGridLayout | null {
  if (layerWidth < 2 || layerHeight < 2) return null;
  const fit = Math.min(1, MAX_DRAW_EDGE / Math.max(layerWidth, layerHeight));
  const width = Math.max(1, Math.round(layerWidth * fit));
  const height = Math.max(1, Math.round(layerHeight * fit));
  const look = LOOKS[density];
  const fontSize = look.fontSize * fit;
  const step = Math.max(48, look.step * fit);
  const rowSpacing = Math.max(36, look.rowSpacing * fit);

  const halfWidth = Math.max(8, fontSize * LABEL.length * 0.32);
  const halfHeight = Math.max(6, fontSize * 0.55);
  const holes = faces
    .map(({ cx, cy, rx, ry }) => ({
      x: cx * width,
      y: cy * height,
      rx: Math.max(16 * fit, rx * width * 1.35),
      ry: Math.max(18 * fit, ry * height * 1.35),
    }))
    // A face that fills the picture would clear it whole.
    .filter(({ rx, ry }) => rx <= 0.55 * width || ry <= 0.55 * height);
  const touchesFace = (x: number, y: number) =>
    holes.some((hole) =>
      [
        [0, 0],
        [-1, -1],
        [1, -1],
        [-1, 1],
        [1, 1],
      ].some(([dx, dy]) => {
        const across = (x + dx * halfWidth - hole.x) / hole.rx;
        const down = (y + dy * halfHeight - hole.y) / hole.ry;
        return across * across + down * down <= 1;
      }),
    );

  const labels = [];
  const span = 1.2 * Math.hypot(width, height);
  for (let row = 0, y = -span; y <= span; row++, y += rowSpacing) {
    for (let x = -span + (row % 2) * (step / 2); x <= span; x += step) {
      const place = {
        x: x * Math.cos(SLANT) - y * Math.sin(SLANT) + width / 2,
        y: x * Math.sin(SLANT) + y * Math.cos(SLANT) + height / 2,
      };
      const outside =
        Math.abs(place.x - width / 2) > width / 2 + 2 * halfWidth ||
        Math.abs(place.y - height / 2) > height / 2 + 2 * halfWidth;
      if (!outside && !touchesFace(place.x, place.y)) labels.push(place);
    }
  }
  return { width, height, fit, fontSize, labels };
}

export function drawBrandGrid(grid: BrandGridLayout, density: BrandGridDensity): ImageBitmap {
  const ratio = Math.min(MAX_PIXEL_RATIO, devicePixelRatio || 1);
  const width = Math.max(1, Math.round(grid.width * ratio));
  const height = Math.max(1, Math.round(grid.height * ratio));
  const drawing = new OffscreenCanvas(width, height);
  const context = drawing.getContext('2d')!;
  context.font = `500 ${Math.max(8, grid.fontSize)}px ${FONTS}`;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.lineWidth = Math.max(0.5, 0.7 * grid.fit);
  context.fillStyle = LOOKS[density].fill;
  context.strokeStyle = LOOKS[density].outline;
  for (const { x, y } of grid.labels) {
    context.setTransform(ratio, 0, 0, ratio, x * ratio, y * ratio);
    context.rotate(SLANT);
    context.strokeText(LABEL, 0, 0);
    context.fillText(LABEL, 0, 0);
  }
  return drawing.transferToImageBitmap();
}
