import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import ort from 'onnxruntime-node';
import sharp from 'sharp';
import { rgbToLab, type Lab } from '#shared/cie-lab';
import { clamp } from '#shared/clamp';
import type { FaceBox } from '#shared/face-box';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';
import { shareOfPeople } from '../src/main/editor/auto-color-people';
import { detectYunetFaceBoxes } from '../src/main/editor/yunet-face-detector';
import { decide, FACTS, make, measurer, TUNED, type PhotoFacts } from './models/auto-colour.mjs';

/**
 * `npm run auto:tune PHOTOS [SECONDS]` searches for better numbers for automatic colour: it spoils the photographs of a
 * folder in known ways, and looks how near the correction comes to the originals, and how alike it makes one scene in
 * several frames. There are numbers for photographs of people and for all others. Every fourth photograph only judges the
 * result. The numbers found are kept; look at `npm run looks auto` before you commit them.
 */

const NUMBERS = 'scripts/models/auto-colour.json';
const EDGE = 384;
/** Of the small copy on which colours are compared. */
const SAMPLES = 12;

type Spoil = (value: number, channel: number) => number;

const light =
  (...gains: [number, number, number]): Spoil =>
  (value, channel) =>
    srgbFromLinear(clamp(linearFromSrgb(value) * gains[channel], 0, 1));
const dark = (stops: number, [r, g, b] = [1, 1, 1]) => light(r / 2 ** stops, g / 2 ** stops, b / 2 ** stops);

/** Above 1: one strong fault is worse than many that nobody sees. */
const POWER = 1.5;

/** How much each counts: a good photo must stay what it is. */
const SPOILT: Record<string, [weight: number, spoil: Spoil]> = {
  'good photo': [3, (value) => value],
  '1.5 stops dark': [1, dark(1.5)],
  '0.7 stops dark': [1, dark(0.7)],
  tungsten: [1, light(1.3, 1, 0.6)],
  warm: [1, light(1.12, 1, 0.82)],
  cool: [1, light(0.86, 1, 1.25)],
  green: [1, light(0.93, 1.08, 0.93)],
  flat: [1, (value) => 0.15 + 0.65 * value],
  'dark and warm': [1, dark(0.7, [1.12, 1, 0.82])],
};
const LIKENESS = 3;

/** Left, top, and the size of both sides, as shares of the photo's. */
const FRAMES = [
  [0, 0, 0.8],
  [0.2, 0, 0.8],
  [0.1, 0.2, 0.8],
  [0.15, 0.1, 0.7],
];

const chain =
  (of: (a: number, b: number) => number) =>
  (first: number, ...rest: number[]) =>
    rest.reduce(of, first);
const numbers = {
  add: chain((a, b) => a + b),
  sub: chain((a, b) => a - b),
  mul: chain((a, b) => a * b),
  div: chain((a, b) => a / b),
  min: Math.min,
  max: Math.max,
  clip: clamp,
  log: Math.log,
};

const floatsOf = (file: 'colourTables' | 'curves') => new Float32Array((make(file) as Uint8Array).buffer);
const { nBasis3d, dim3d, nBasis1d, dim1d } = JSON.parse(make('description') as string) as Record<
  string,
  number
>;
/** What each table does to greys, which is what it does to any channel; all but colourfulness, which stays small. */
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

/** What is measured in a picture, and how surely it shows people. */
interface Seen {
  facts: PhotoFacts;
  people: number;
}

/** For each channel, where its 256 values go. */
function correctionOf({ facts, people }: Seen, tuned: typeof TUNED): Uint8Array[] {
  const scene = decide(numbers, facts, tuned.scene);
  const weights = people
    ? decide(numbers, facts, tuned.people).map((weight, i) => scene[i] + people * (weight - scene[i]))
    : scene;
  const tone = Array.from({ length: dim3d }, (_, i) =>
    tones.reduce((sum, nodes, k) => sum + weights[k] * nodes[i], 0),
  );
  return [0, 1, 2].map((channel) => {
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
}

const labOf = (pixels: Uint8Array, correction?: Uint8Array[]): Lab[] =>
  Array.from({ length: pixels.length / 3 }, (_, i) => {
    const [r, g, b] = pixels.subarray(3 * i, 3 * i + 3);
    return correction ? rgbToLab(correction[0][r], correction[1][g], correction[2][b]) : rgbToLab(r, g, b);
  });

/** The mean of CIE76. */
const distance = (one: Lab[], two: Lab[]) =>
  one.reduce((sum, { L, a, b }, i) => sum + Math.hypot(L - two[i].L, a - two[i].a, b - two[i].b), 0) /
  one.length;

interface Photo {
  pixels: Uint8Array;
  lab: Lab[];
  spoilt: (Seen & { pixels: Uint8Array; before: number })[];
  framed: Seen[];
}

async function openPhoto(path: string, session: ort.InferenceSession): Promise<Photo> {
  const { data, info } = await sharp(path)
    .rotate()
    .resize(2 * EDGE, 2 * EDGE, { fit: 'inside' })
    .flatten({ background: '#fff' })
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  if (channels !== 3) throw new Error('not in colour');
  const part = async ([left, top, size]: number[], edge: number) => {
    const area = { left: Math.round(left * width), top: Math.round(top * height) };
    const sides = { width: Math.floor(size * width), height: Math.floor(size * height) };
    const picture = sharp(data, { raw: { width, height, channels } }).extract({ ...area, ...sides });
    return new Uint8Array(await picture.resize(edge, edge, { fit: 'fill' }).raw().toBuffer());
  };
  const spoil = (pixels: Uint8Array, by: Spoil) => {
    const values = [0, 1, 2].map((c) => Uint8Array.from({ length: 256 }, (_, v) => 255.5 * by(v / 255, c)));
    return pixels.map((value, i) => values[i % 3][value]);
  };
  const factsOf = async (pixels: Uint8Array) => {
    const planes = new Float32Array(pixels.length);
    pixels.forEach((value, i) => (planes[(i % 3) * EDGE ** 2 + Math.floor(i / 3)] = value / 255));
    const image = new ort.Tensor('float32', planes, [1, 3, EDGE, EDGE]);
    const values = Array.from((await session.run({ image })).facts.data as Float32Array);
    return Object.fromEntries(
      FACTS.map((name) => [name, /black|high|white/.test(name) ? values.shift() : values.splice(0, 2)]),
    ) as unknown as PhotoFacts;
  };

  const rgb = Float32Array.from(data, (value) => value / 255);
  const faces = await detectYunetFaceBoxes(rgb, width, height);
  const people = shareOfPeople(faces);

  const whole = await part([0, 0, 1], EDGE);
  const pixels = await part([0, 0, 1], SAMPLES);
  const lab = labOf(pixels);
  const photo: Photo = { pixels, lab, spoilt: [], framed: [] };
  for (const [, by] of Object.values(SPOILT)) {
    const seen = spoil(pixels, by);
    photo.spoilt.push({
      ...{ people, pixels: seen, before: distance(labOf(seen), lab) },
      facts: await factsOf(spoil(whole, by)),
    });
  }
  for (const frame of FRAMES) {
    const within = faces.filter((face) => isWithin(face, frame));
    photo.framed.push({ facts: await factsOf(await part(frame, EDGE)), people: shareOfPeople(within) });
  }
  return photo;
}

const isWithin = (face: FaceBox, [left, top, size]: number[]) =>
  face.left > left && face.top > top && face.right < left + size && face.bottom < top + size;

/** How far each spoilt photo stays from the original, and the frames of one scene from each other at most. */
function judge({ pixels, lab, spoilt, framed }: Photo, tuned: typeof TUNED) {
  const views = framed.map((seen) => labOf(pixels, correctionOf(seen, tuned)));
  return {
    left: spoilt.map((photo) => distance(labOf(photo.pixels, correctionOf(photo, tuned)), lab)),
    apart: Math.max(...views.flatMap((a, i) => views.slice(i + 1).map((b) => distance(a, b)))),
  };
}

const WEIGHTS = Object.values(SPOILT).map(([weight]) => weight);

/** Worst is a photo that was better before. */
const scoreOf = (photos: Photo[], tuned: typeof TUNED) =>
  photos.reduce((sum, photo) => {
    const { left, apart } = judge(photo, tuned);
    const faults = left.map(
      (distance, k) =>
        WEIGHTS[k] * (distance ** POWER + Math.max(0, distance - photo.spoilt[k].before) ** POWER),
    );
    return faults.reduce((a, b) => a + b, sum + LIKENESS * apart ** POWER);
  }, 0) / photos.length;

/** Of one kind of photo, with the numbers for the other as they are. */
function search(kind: keyof typeof TUNED, photos: Photo[], seconds: number) {
  const scoreWith = (numbers: typeof best) => scoreOf(photos, { ...TUNED, [kind]: numbers });
  let best = TUNED[kind];
  let lowest = scoreWith(best);
  // These are a matter of taste.
  const names = Object.keys(best).filter((name) => !['contrast', 'colour', 'skin'].includes(name));
  let step = 0.5;
  for (const end = Date.now() + 1000 * seconds; Date.now() < end;) {
    const tried = { ...best };
    for (let moves = Math.ceil(3 * Math.random()); moves > 0; moves--) {
      const name = names[Math.floor(names.length * Math.random())];
      tried[name] += (Math.random() - 0.5) * step * Math.max(0.2, Math.abs(best[name]));
    }
    const reached = scoreWith(tried);
    step = clamp(step * (reached < lowest ? 1.3 : 0.99), 0.05, 1);
    if (reached < lowest) [best, lowest] = [tried, reached];
  }
  return Object.fromEntries(Object.entries(best).map(([name, value]) => [name, Number(value.toFixed(3))]));
}

export async function run(folder?: string, seconds = '120') {
  if (!folder) throw new Error('npm run auto:tune PHOTOS [SECONDS]');
  const options = { intraOpNumThreads: 1, logSeverityLevel: 3 } as const;
  const session = await ort.InferenceSession.create(measurer(), options);
  const photos: Photo[] = [];
  for (const name of (await readdir(folder)).sort())
    if (/\.(jpe?g|png|webp|tiff?)$/i.test(name)) photos.push(await openPhoto(join(folder, name), session));

  const judging = photos.filter((_, i) => i % 4 === 0);
  const learning = photos.filter((_, i) => i % 4 !== 0);
  const tuned = { ...TUNED };
  if (Number(seconds) > 0) {
    // Not every face is found.
    const unseen = learning.map((photo) => ({ ...photo, ...withoutPeople(photo) }));
    tuned.scene = search('scene', unseen, Number(seconds) / 2);
    tuned.people = search('people', learning.filter(showsPeople), Number(seconds) / 2);
    await writeFile(NUMBERS, `${JSON.stringify(tuned, null, 2)}\n`);
  }
  tell('of people', judging.filter(showsPeople), tuned);
  tell(
    'of other things',
    judging.filter((photo) => !showsPeople(photo)),
    tuned,
  );
}

const showsPeople = ({ spoilt }: Photo) => spoilt[0].people > 0.5;
const withoutPeople = ({ spoilt, framed }: Photo) => ({
  spoilt: spoilt.map((seen) => ({ ...seen, people: 0 })),
  framed: framed.map((seen) => ({ ...seen, people: 0 })),
});

function tell(what: string, photos: Photo[], tuned: typeof TUNED) {
  const results = photos.map((photo) => judge(photo, tuned));
  const mean = (values: number[]) => (values.reduce((a, b) => a + b, 0) / values.length).toFixed(1);
  console.log(`\nmean distance to the original, in ${photos.length} photographs ${what} that only judge`);
  Object.keys(SPOILT).forEach((name, k) => {
    const before = mean(photos.map(({ spoilt }) => spoilt[k].before));
    console.log(`${name.padEnd(15)} ${before.padStart(5)} -> ${mean(results.map(({ left }) => left[k]))}`);
  });
  const apart = results.map((result) => result.apart).sort((a, b) => a - b);
  const nine = apart[Math.floor(0.9 * apart.length)];
  console.log(
    `one scene in four frames: nine in ten ${nine?.toFixed(1)} apart, none ${apart.at(-1)?.toFixed(1)}`,
  );
}
