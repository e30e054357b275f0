/*
 * Checks two steps of choosing photographs with made-up data: measurePixels on tiny pictures whose
 * figures can be worked out by hand, and assignSlots on bare feature records. No picture file is
 * read, so the file names serve as labels.
 */
import { expect, test } from 'vitest';
import { measurePixels, type PhotoFeatures } from './photo-features';
import { assignSlots, type Candidate } from './photo-slots';

const flat = (width: number, height: number, ...colour: number[]) =>
  measurePixels(
    Uint8Array.from({ length: 3 * width * height }, (_, i) => colour[i % 3]),
    width,
    height,
  );

test('a picture is measured by its light, its colours and its detail', () => {
  expect(flat(20, 10, 90, 150, 230)).toMatchObject({ sky: 1, skin: 0, topTexture: 0, noise: 0, clipHi: 0 });
  const skin = flat(20, 10, 210, 160, 130);
  expect(skin).toMatchObject({ sky: 0, skin: 1 });
  expect(skin.warmth).toBeCloseTo(80 / 255);
  expect(255 * skin.lumaP50).toBeCloseTo(Math.round(0.299 * 210 + 0.587 * 160 + 0.114 * 130));
  // Without upper rows or an inside.
  expect(flat(20, 2, 90, 150, 230)).toMatchObject({ sky: 0, topTexture: 1, noise: 0 });
  // The width is even, so the stripes stand upright. An inner pixel equals those above and below
  // and differs by 140 from both at its sides: 4 * 200 - 2 * 60 - 2 * 200 = 280.
  const stripes = measurePixels(
    Uint8Array.from({ length: 300 }, (_, i) => (Math.floor(i / 3) % 2 ? 60 : 200)),
    10,
    10,
  );
  expect(stripes.noise).toBeCloseTo(280 / 255);
});

test('the slot with the fewest photographs to choose from chooses first', () => {
  // Plain grey and without faces, so that a photo stands out by what its own line gives.
  const features: PhotoFeatures = { ...flat(8, 8, 128, 128, 128), faceCount: 0 };
  const photo = (file: string, about: Partial<PhotoFeatures>, other: Partial<Candidate> = {}): Candidate => ({
    ...{ file, ext: '.jpg', bytes: 1, isRaw: false, features: { ...features, ...about } },
    ...other,
  });
  const picks = assignSlots([
    // The best for backlight as well.
    photo('group', { faceCount: 7, clipHi: 0.5, lumaP01: 0 }),
    photo('backlit', { faceCount: 1, clipHi: 0.02, lumaP01: 0.1 }),
    photo('raw', {}, { isRaw: true, brand: 'canon', ext: '.cr2', features: null }),
  ]);
  // Slots that found no photograph are left out.
  const chosen = picks.flatMap(({ slot, photo: pick }) => (pick ? [[slot.id, pick.file]] : []));
  // Taken for the backlight, 'group' would be lost to group-faces; 'backlit' has to get that slot
  // although its figures are weaker.
  expect(chosen).toEqual([
    ['raw-cr3', 'raw'],
    ['outdoor-backlit', 'backlit'],
    ['group-faces', 'group'],
  ]);
});
