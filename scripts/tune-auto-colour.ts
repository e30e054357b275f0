import { existsSync } from 'node:fs';
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import ort from 'onnxruntime-node';
import sharp from 'sharp';
import { rgbToLab, type Lab } from '#shared/cie-lab';
import { clamp } from '#shared/clamp';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';
import { decider, make, measurer, type Learnt, type Memory } from './models/auto-colour.mjs';

/**
 * `npm run auto:tune FOLDER` teaches automatic colour: it spoils the photographs of a folder in known ways, and keeps
 * what would mend them. First it tells how near the correction comes to the originals, and how alike it makes one scene
 * in several frames, each time with photographs that it was not taught with. Look at `npm run looks auto` before you
 * commit what it has learnt.
 */

const LEARNT = 'scripts/models/auto-colour.json';
const EDGE = 384;
/** Of the small copy on which colours are compared. */
const SAMPLES = 12;
/** Each photo is judged by what was learnt from the others. */
const PARTS = 5;

interface Fault {
  weight: number;
  light?: [red: number, green: number, blue: number];
  /** Stops. */
  darker?: number;
  /** Clipped parts were far brighter than white, and stay white. */
  glare?: boolean;
  haze?: number;
}

/** How much each counts: a good photo must stay what it is. */
const FAULTS: Record<string, Fault> = {
  'good photo': { weight: 3 },
  '1.5 stops dark': { weight: 1, darker: 1.5 },
  '0.7 stops dark': { weight: 1, darker: 0.7 },
  tungsten: { weight: 1.5, light: [1.3, 1, 0.6] },
  warm: { weight: 1, light: [1.12, 1, 0.82] },
  cool: { weight: 2, light: [0.86, 1, 1.25] },
  green: { weight: 2, light: [0.93, 1.08, 0.93] },
  flat: { weight: 2, haze: 1 },
  'dark and warm': { weight: 1, darker: 0.7, light: [1.12, 1, 0.82] },
  'dark with lamps': { weight: 0.5, darker: 0.7, glare: true },
};

/** What lies between them, so that nothing is learnt by heart. */
const MORE_FAULTS: Fault[] = [
  { weight: 0.4, light: [1.06, 1, 0.91] },
  { weight: 0.4, light: [1.05, 1.04, 0.8] },
  { weight: 0.4, light: [1.2, 1, 0.7] },
  { weight: 0.4, light: [0.93, 1, 1.12] },
  { weight: 0.4, light: [0.8, 1, 1.4] },
  { weight: 0.4, light: [0.97, 1.04, 0.97] },
  { weight: 0.4, darker: 0.35 },
  { weight: 0.4, darker: 1.1, glare: true },
  { weight: 0.4, haze: 0.5 },
  { weight: 0.4, darker: 0.7, light: [0.93, 1, 1.12] },
  { weight: 0.4, darker: 0.7, light: [1.2, 1, 0.7], glare: true },
  { weight: 0.4, darker: 1.1, light: [0.97, 1.04, 0.97] },
];
const ALL_FAULTS = [...Object.values(FAULTS), ...MORE_FAULTS];

/** Left, top, and the size of both sides, as shares of the photo's. */
const FRAMES = [
  [0, 0, 0.8],
  [0.2, 0, 0.8],
  [0.1, 0.2, 0.8],
  [0.15, 0.1, 0.7],
];

type Half = keyof Learnt;
const HALVES = ['light', 'tone'] as const;

/** What it takes to mend a fault: for the light its warmth and greenness, for the tone stops and haze. */
const answersTo = ({
  light: [r, g, b] = [1, 1, 1],
  darker = 0,
  haze = 0,
}: Fault): Record<Half, number[]> => ({
  light: [Math.log(r / b) / 2, Math.log(g ** 2 / (r * b)) / 2],
  tone: [darker + 0.6 * haze, haze],
});
/** How far such an answer moves a picture, as a distance in Lab. */
const WORTH: Record<Half, number[]> = { light: [38, 34], tone: [14, 8] };
/** How unlike a known picture another may be for its answer to count for more than half. */
const REACH: Record<Half, number[]> = {
  light: [0.8, 0.4, 0.2, 0.15, 0.25, 0.15],
  tone: [0.3, 0.08, 0.16],
};
/** How many pictures are kept of each half. */
const KNOWN = 80;
/** How much it counts that frames of one scene get the same answer. */
const LIKENESS: Record<Half, number> = { light: 2, tone: 6 };
/** Large answers that cancel each other out are no knowledge. */
const CAUTION = 0.002;

type Facts = Record<Half, number[]>;

interface Seen {
  pixels: Uint8Array;
  facts: Facts;
}

interface Photo {
  folder: string;
  lab: Lab[];
  /** By fault; the first is none. */
  spoilt: (Seen & { before: number })[];
  /** One scene in several frames, as it is and in bad light. */
  framed: Seen[][];
}

function spoil(pixels: Uint8Array, { light = [1, 1, 1], darker = 0, glare, haze = 0 }: Fault): Uint8Array {
  const values = light.map((gain) =>
    Uint8Array.from({ length: 256 }, (_, value) => {
      const seen = linearFromSrgb(value / 255);
      const real = glare ? seen + 140 * Math.max(0, seen - 0.85) ** 2 : seen;
      const lit = srgbFromLinear(clamp((real * gain) / 2 ** darker, 0, 1));
      return 255.5 * (0.15 * haze + (1 - 0.35 * haze) * lit);
    }),
  );
  return pixels.map((value, i) => values[i % 3][value]);
}

const labOf = (pixels: Uint8Array): Lab[] =>
  Array.from({ length: pixels.length / 3 }, (_, i) => {
    const [r, g, b] = pixels.subarray(3 * i, 3 * i + 3);
    return rgbToLab(r, g, b);
  });

/** The mean of CIE76. */
const distance = (one: Lab[], two: Lab[]) =>
  one.reduce((sum, { L, a, b }, i) => sum + Math.hypot(L - two[i].L, a - two[i].a, b - two[i].b), 0) /
  one.length;

async function factsOf(pixels: Uint8Array, session: ort.InferenceSession): Promise<Facts> {
  const planes = new Float32Array(pixels.length);
  pixels.forEach((value, i) => (planes[(i % 3) * EDGE ** 2 + Math.floor(i / 3)] = value / 255));
  const image = new ort.Tensor('float32', planes, [1, 3, EDGE, EDGE]);
  const { light, tone } = await session.run({ image });
  return { light: Array.from(light.data as Float32Array), tone: Array.from(tone.data as Float32Array) };
}

async function openPhoto(folder: string, name: string, session: ort.InferenceSession): Promise<Photo> {
  const { data, info } = await sharp(join(folder, name))
    .rotate()
    .resize(2 * EDGE, 2 * EDGE, { fit: 'inside' })
    .flatten({ background: '#fff' })
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  if (channels !== 3) throw new Error(`${name} is not in colour`);
  const part = async ([left, top, size]: number[], edge: number) => {
    const area = { left: Math.round(left * width), top: Math.round(top * height) };
    const sides = { width: Math.floor(size * width), height: Math.floor(size * height) };
    const picture = sharp(data, { raw: { width, height, channels } }).extract({ ...area, ...sides });
    return new Uint8Array(await picture.resize(edge, edge, { fit: 'fill' }).raw().toBuffer());
  };

  const [whole, pixels] = [await part([0, 0, 1], EDGE), await part([0, 0, 1], SAMPLES)];
  const lab = labOf(pixels);
  const see = async (picture: Uint8Array, fault: Fault): Promise<Seen> => ({
    pixels: spoil(pixels, fault),
    facts: await factsOf(spoil(picture, fault), session),
  });
  const photo: Photo = { folder, lab, spoilt: [], framed: [] };
  for (const fault of ALL_FAULTS) {
    const seen = await see(whole, fault);
    photo.spoilt.push({ ...seen, before: distance(labOf(seen.pixels), lab) });
  }
  for (const fault of [FAULTS['good photo'], FAULTS['dark and warm']]) {
    const frames: Seen[] = [];
    for (const frame of FRAMES) frames.push(await see(await part(frame, EDGE), fault));
    photo.framed.push(frames);
  }
  return photo;
}

const product = (one: number[], two: number[]) => one.reduce((sum, value, i) => sum + value * two[i], 0);

interface Row {
  /** How much alike each known picture is. */
  alike: number[];
  answers: number[];
  weight: number;
}

function teach(photos: Photo[], half: Half): Memory {
  const reach = REACH[half];
  const seen = photos.flatMap(({ spoilt }) => spoilt.map(({ facts }) => facts[half]));
  const known = Array.from({ length: KNOWN }, (_, i) =>
    rounded(seen[Math.floor(((i + 0.5) / KNOWN) * seen.length)]),
  );
  const alikeTo = (facts: Facts) =>
    known.map((one) =>
      Math.exp(-0.5 * reach.reduce((sum, r, i) => sum + ((facts[half][i] - one[i]) / r) ** 2, 0)),
    );

  const rows = photos.flatMap(({ spoilt, framed }): Row[] => [
    ...spoilt.map(({ facts }, i) => ({
      ...{ alike: alikeTo(facts), answers: answersTo(ALL_FAULTS[i])[half], weight: ALL_FAULTS[i].weight },
    })),
    ...framed.flatMap((frames) => {
      const each = frames.map(({ facts }) => alikeTo(facts));
      const mean = known.map((_, k) => each.reduce((sum, alike) => sum + alike[k] / each.length, 0));
      return each.map((alike) => ({
        ...{ alike: alike.map((value, k) => value - mean[k]), answers: [0, 0], weight: LIKENESS[half] },
      }));
    }),
  ]);
  const found = WORTH[half].map((worth, answer) => fit(rows, answer, worth, CAUTION * photos.length));
  return { reach, known, answers: known.map((_, k) => rounded(found.map((values) => values[k]))) };
}

const rounded = (values: number[]) => values.map((value) => Number(value.toFixed(3)));

/** Least distances, not least squares: a few strange photographs must not change what all others get. */
function fit(rows: Row[], answer: number, worth: number, caution: number): number[] {
  let found = new Array<number>(KNOWN).fill(0);
  for (let round = 0; round < 8; round++) {
    const sums = found.map((_, i) => found.map((_value, j) => (i === j ? caution : 0)));
    const right = new Array<number>(KNOWN).fill(0);
    for (const { alike, answers, weight } of rows) {
      const away = worth * Math.abs(product(alike, found) - answers[answer]);
      const share = weight / Math.max(away, 1);
      alike.forEach((value, i) => {
        right[i] += share * value * answers[answer];
        for (let j = 0; j < KNOWN; j++) sums[i][j] += share * value * alike[j];
      });
    }
    found = solve(sums, right);
  }
  return found;
}

/** By elimination; the sums of squares need no exchange of rows. */
function solve(sums: number[][], right: number[]): number[] {
  const rows = sums.map((row, i) => [...row, right[i]]);
  rows.forEach((row, i) => {
    for (const below of rows.slice(i + 1)) {
      const share = below[i] / row[i];
      for (let j = i; j < row.length; j++) below[j] -= share * row[j];
    }
  });
  const found = right.map(() => 0);
  for (let i = rows.length - 1; i >= 0; i--)
    found[i] = (rows[i][rows.length] - product(rows[i].slice(0, -1), found)) / rows[i][i];
  return found;
}

const floatsOf = (file: 'colourTables' | 'curves') => new Float32Array((make(file) as Uint8Array).buffer);
const { nBasis3d, dim3d, nBasis1d, dim1d } = JSON.parse(make('description') as string) as Record<
  string,
  number
>;
/** What each table does to greys, which is what it does to any channel. The finish, which does more, takes no part. */
const tables = floatsOf('colourTables');
const tones = Array.from({ length: nBasis3d }, (_, basis) =>
  Float32Array.from(
    { length: dim3d },
    (_node, i) => tables[basis * 3 * dim3d ** 3 + i * (dim3d ** 2 + dim3d + 1)],
  ),
);
const curves = floatsOf('curves');

const read = (nodes: ArrayLike<number>, value: number) => {
  const place = clamp(value, 0, 1) * (nodes.length - 1);
  const i = Math.min(nodes.length - 2, Math.floor(place));
  return nodes[i] + (nodes[i + 1] - nodes[i]) * (place - i);
};

function corrected(pixels: Uint8Array, weights: Float32Array): Lab[] {
  const tone = Array.from({ length: dim3d }, (_, i) =>
    tones.reduce((sum, nodes, k) => sum + weights[k] * nodes[i], 0),
  );
  const values = [0, 1, 2].map((channel) => {
    const balance = Array.from({ length: dim1d }, (_, i) => {
      let value = 0;
      for (let set = 0; set < nBasis1d; set++)
        value += weights[nBasis3d + set] * curves[(set * 3 + channel) * dim1d + i];
      return value;
    });
    return Uint8Array.from(
      { length: 256 },
      (_, value) => 255.5 * clamp(read(tone, read(balance, value / 255)), 0, 1),
    );
  });
  return labOf(pixels.map((value, i) => values[i % 3][value]));
}

interface Result {
  folder: string;
  before: number[];
  left: number[];
  /** How far the frames of one scene are from each other at most. */
  apart: number;
}

async function judge(photos: Photo[], learnt: Learnt): Promise<Result[]> {
  const session = await ort.InferenceSession.create(decider(learnt), SESSION);
  const correct = async ({ facts }: Seen, { pixels }: Seen) => {
    const inputs = HALVES.map((half) => [
      half,
      new ort.Tensor('float32', facts[half], [1, facts[half].length]),
    ]);
    return corrected(pixels, (await session.run(Object.fromEntries(inputs))).weights.data as Float32Array);
  };
  return Promise.all(
    photos.map(async ({ folder, lab, spoilt, framed: [frames] }) => {
      const left = await Promise.all(spoilt.map(async (seen) => distance(await correct(seen, seen), lab)));
      const views = await Promise.all(frames.map((frame) => correct(frame, frame)));
      const apart = Math.max(...views.flatMap((a, i) => views.slice(i + 1).map((b) => distance(a, b))));
      return { folder, before: spoilt.map(({ before }) => before), left, apart };
    }),
  );
}

const SESSION = { intraOpNumThreads: 1, logSeverityLevel: 3 } as const;

export const usage = {
  text: `Usage: npm run auto:tune FOLDER [MORE ...]
Teaches automatic colour with the photographs of the folders, and tells how far it goes wrong with others.`,
  takes: existsSync,
};

export async function run(...folders: string[]) {
  if (folders.length === 0) throw new Error(usage.text);
  const session = await ort.InferenceSession.create(measurer(), SESSION);
  const photos: Photo[] = [];
  for (const folder of folders)
    for (const name of (await readdir(folder)).sort())
      if (/\.(jpe?g|png|webp|tiff?)$/i.test(name)) photos.push(await openPhoto(folder, name, session));

  const teachAll = (pupils: Photo[]): Learnt => ({
    light: teach(pupils, 'light'),
    tone: teach(pupils, 'tone'),
  });
  const results: Result[] = [];
  for (let part = 0; part < PARTS; part++) {
    const isJudge = (_: Photo, i: number) => i % PARTS === part;
    const learnt = teachAll(photos.filter((photo, i) => !isJudge(photo, i)));
    results.push(...(await judge(photos.filter(isJudge), learnt)));
  }
  for (const folder of folders)
    tell(
      folder,
      results.filter((result) => result.folder === folder),
    );
  await writeFile(LEARNT, `${JSON.stringify(teachAll(photos))}\n`);
}

function tell(folder: string, results: Result[]) {
  const mean = (values: number[]) => (values.reduce((a, b) => a + b, 0) / values.length).toFixed(1);
  console.log(`\nmean distance to the original, in ${results.length} photographs of ${folder}`);
  Object.keys(FAULTS).forEach((name, k) => {
    const before = mean(results.map((result) => result.before[k]));
    console.log(`${name.padEnd(15)} ${before.padStart(5)} -> ${mean(results.map(({ left }) => left[k]))}`);
  });
  const apart = results.map((result) => result.apart).sort((a, b) => a - b);
  const nine = apart[Math.floor(0.9 * apart.length)];
  console.log(
    `one scene in four frames: nine in ten ${nine.toFixed(1)} apart, none ${apart.at(-1)?.toFixed(1)}`,
  );
}
