import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { withoutBlackCorners } from '#shared/crop-fit';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { createLocalAdjustmentLayer } from '#shared/local-adjustment';
import type { FullResFrame } from '#shared/pixel-frames';
import { faceMesh } from '../../../tests/support/face-mesh';
import { renderFullResolution } from './export-render';

const PHOTO = { width: 600, height: 400 };
let folder: string;
let path: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'export-render-'));
  path = join(folder, 'photo.png');
  const pixels = Uint8Array.from({ length: 3 * PHOTO.width * PHOTO.height }, (_, i) => {
    const [x, y] = [Math.floor(i / 3) % PHOTO.width, Math.floor(i / 3 / PHOTO.width)];
    return 128 + 90 * Math.sin(x / 9 + (i % 3)) * Math.cos(y / 8);
  });
  await sharp(pixels, { raw: { ...PHOTO, channels: 3 } })
    .png()
    .toFile(path);
});
afterAll(() => rm(folder, { recursive: true }));

const face = faceMesh(PHOTO, { x: 300, y: 200, width: 160 });

const render = (geometry: Partial<EditGeometry>, slimFace = 1) =>
  renderFullResolution(path, { slimFace }, { ...defaultGeometry(), ...geometry }, { faceGeoms: [face] });

/** The largest difference between the frame and what the whole picture shows at its places. */
function apart(
  frame: FullResFrame,
  whole: FullResFrame,
  placeOf: (x: number, y: number) => [number, number],
) {
  let most = 0;
  for (let i = 0; i < frame.width * frame.height; i++) {
    const [x, y] = placeOf(i % frame.width, Math.floor(i / frame.width));
    const at = 4 * (y * whole.width + x);
    for (let c = 0; c < 3; c++)
      most = Math.max(most, Math.abs(frame.pixels[4 * i + c] - whole.pixels[at + c]));
  }
  return most;
}

test('a face has the same shape in every frame of the photo, also where its cheek is cut off', async () => {
  const whole = await render({});
  expect(apart(whole, await render({}, 0), (x, y) => [x, y])).toBeGreaterThan(60);

  const beside = await render({ crop: { x: 0.5, y: 0.25, width: 0.12, height: 0.5 } });
  expect([beside.width, beside.height]).toEqual([72, 200]);
  expect(apart(beside, whole, (x, y) => [300 + x, 100 + y])).toBeLessThanOrEqual(1);

  const turned = await render({ rotation: 90 });
  expect(apart(turned, whole, (x, y) => [y, PHOTO.height - 1 - x])).toBeLessThanOrEqual(1);
});

test('the streaks of a range turn about the same place in a crop as in the whole photo', async () => {
  const manualMask = { kind: 'luminance-range', center: 1, range: 0.4, softness: 0.5 } as const;
  const range = createLocalAdjustmentLayer('luminance-range', 'a', { manualMask });
  const params = { localAdjustments: [{ ...range, radialBlurAmount: 1 }] };
  const framed = (crop: EditGeometry['crop']) =>
    renderFullResolution(path, params, { ...defaultGeometry(), crop });
  const whole = await framed(null);
  const cropped = await framed({ x: 0.5, y: 0.5, width: 0.5, height: 0.5 });
  expect([cropped.width, cropped.height]).toEqual([300, 200]);
  expect(apart(cropped, whole, (x, y) => [300 + x, 200 + y])).toBeLessThanOrEqual(1);
});

test('the lens correction brings in what the crop has cut off', async () => {
  const [width, height] = [200, 100];
  const halves = join(folder, 'halves.png');
  const white = { create: { width: width / 2, height, channels: 3, background: '#fff' } } as const;
  await sharp(white)
    .extend({ left: width / 2, background: '#000' })
    .png()
    .toFile(halves);
  const crop = { x: 0.5, y: 0, width: 0.5, height: 1 };
  const frame = await renderFullResolution(halves, { lensDistortion: 1 }, { ...defaultGeometry(), crop });
  expect([frame.width, frame.height]).toEqual([100, 100]);
  expect([frame.pixels[0], frame.pixels[4 * 50]]).toEqual([0, 255]);
});

test('the lens correction brings nothing black into a levelled photo', async () => {
  const white = join(folder, 'white.png');
  await sharp({ create: { width: 300, height: 200, channels: 3, background: '#fff' } }).toFile(white);
  const geometry = withoutBlackCorners(
    { width: 300, height: 200 },
    { ...defaultGeometry(), straightenDeg: 8 },
  );
  const { pixels } = await renderFullResolution(white, { lensDistortion: 1 }, geometry);
  expect(pixels.every((value) => value === 255)).toBe(true);
});
