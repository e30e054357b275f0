import { existsSync } from 'node:fs';
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import sharp from 'sharp';
import { faults, nextFrame, randomFrom, readPhoto, type BurstPhoto } from '../../scripts/culling/bursts';
import { writeDng } from './dng';

/** Photographs beside the project, which are no part of it. */
export const SAMPLES = process.env.PELLUX_SAMPLES ?? '../shared/samples';
export const hasSamples = existsSync(SAMPLES);
/** The folder of the sky's model, which only its maker has. */
export const SKY_MODEL = resolve(SAMPLES, '../models/sky-matting');

const LONG_EDGE = 1400;

/** Every scene comes back so often in the day. */
const HOURS = 6;
const BURST = ['good', 'blink', 'out of focus', 'shaken', 'far too dark'] as const;
type Frame = (typeof BURST)[number];

interface SceneOf {
  from: string;
  /** Their eyes are large enough for it to be seen. */
  blinks?: true;
  /** What kind of file the last good frame is. */
  last?: 'dng' | 'heic';
}

/** By what cameras, phones and guests call their photos. */
const SCENES = {
  IMG_: { from: 'people/portrait-1.jpg', blinks: true, last: 'dng' },
  '新娘 "小美" ': { from: 'people/portrait-2.jpg', blinks: true },
  'Жених №': { from: 'people/standing-backlit.jpg', blinks: true },
  'صورة ': { from: 'people/standing.jpg', blinks: true },
  'ảnh cưới ': { from: 'photographs/craft-beer.jpg' },
  '集合写真#': { from: 'group', blinks: true, last: 'dng' },
  'חתונה 100% ': { from: 'photographs/japanese-shop.jpg' },
  'Grüße & Küsse ': { from: 'photographs/tanners_ridge.jpg', last: 'dng' },
  '🎂 ': { from: 'coffee.png', last: 'heic' },
  '결혼식 ': { from: 'photographs/denali.webp', last: 'heic' },
} satisfies Record<string, SceneOf>;
type Scene = keyof typeof SCENES;

export const WEDDING_PHOTOS = Object.keys(SCENES).length * BURST.length * HOURS;

export function photoName(scene: Scene, frame: Frame = 'good', hour = 0): string {
  const { last }: SceneOf = SCENES[scene];
  const number = String(BURST.length * hour + BURST.indexOf(frame) + 1).padStart(3, '0');
  const extension = hour === HOURS - 1 && frame === 'good' ? last : undefined;
  return `${scene}${number}.${extension ?? 'jpg'}`;
}

/** Whether a photographer would keep the photo of that name. */
export function isGood(name: string): boolean {
  const [, scene, number] = /^(.*)(\d{3})\./.exec(name)!;
  const frame = BURST[(Number(number) - 1) % BURST.length];
  const { blinks }: SceneOf = SCENES[scene as Scene];
  return frame === 'good' || (frame === 'blink' && !blinks);
}

/** A day's photos: each scene in bursts, of which one frame is good, or two where nobody is seen to blink. */
export async function shootWedding(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all(Object.keys(SCENES).map((scene, index) => shootScene(folder, scene as Scene, index)));
}

async function shootScene(folder: string, scene: Scene, index: number) {
  const { from } = SCENES[scene];
  const photo = await (from === 'group' ? readGroup(folder) : readPhoto(join(SAMPLES, from), LONG_EDGE));
  const random = randomFrom(index + 1);
  for (const [place, frame] of BURST.entries()) {
    const fault = faults.find(({ name }) => name === frame);
    const takenAt = new Date(Date.UTC(2026, 5, 6, 10, 5 * index, 0, 300 * place));
    const file = await nextFrame(fault ? await fault.spoil(photo, random) : photo, random, takenAt);
    for (let hour = 0; hour < HOURS; hour++) {
      const path = join(folder, photoName(scene, frame, hour));
      if (path.endsWith('heic')) await copyFile(join(SAMPLES, 'photographs/IMG_2682.heic'), path);
      else if (path.endsWith('dng')) await writeDng(path, { ...photo, rgb: photo.pixels });
      else await writeFile(path, takenLater(file, hour));
    }
  }
}

/** Making it anew would take longer: the hour in its data is written over. */
function takenLater(file: Buffer, hours: number): Buffer {
  const later = Buffer.from(file);
  later.write(String(10 + hours), later.indexOf('2026:06:06 ') + '2026:06:06 '.length);
  return later;
}

async function readGroup(folder: string): Promise<BurstPhoto> {
  const people = [
    'people/portrait-1.jpg',
    'astronaut.png',
    'people/portrait-2.jpg',
    'photographs/portrait.jpg',
  ];
  const width = LONG_EDGE / people.length;
  const tiles = people.map(async (person, index) => ({
    input: await sharp(join(SAMPLES, person)).resize(width, 500, { position: 'top' }).png().toBuffer(),
    left: width * index,
    top: 200,
  }));
  const path = join(folder, 'group.png');
  await sharp({ create: { width: LONG_EDGE, height: 800, channels: 3, background: '#686460' } })
    .composite(await Promise.all(tiles))
    .toFile(path);
  const photo = await readPhoto(path, LONG_EDGE);
  await rm(path);
  return photo;
}
