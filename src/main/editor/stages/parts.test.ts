import { expect, test } from 'vitest';

import type { BodyPoseGeom } from '#shared/body-pose';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { MattePlane } from '#shared/matte-types';
import type { ProcessParams } from '#shared/process-params';
import { neededFindings, type StageName } from '#shared/stages';
import { openFindings } from '../findings/photo-findings';
import { applyGeometry, placementOf } from '../geometry';
import { STAGES } from '.';
import { wholePhoto, type RenderContext } from './stage';

const PHOTO = { width: 300, height: 400 };
const rgb = Float32Array.from({ length: 3 * PHOTO.width * PHOTO.height }, (_, i) => {
  const [x, y] = [Math.floor(i / 3) % PHOTO.width, Math.floor(i / 3 / PHOTO.width)];
  return 0.5 + 0.25 * Math.sin(x / 9 + (i % 3)) * Math.cos(y / 13) + 0.1 * Math.sin(x / 2);
});
const plane = (valueAt: (x: number, y: number) => number): MattePlane => ({
  data: Float32Array.from({ length: 30 * 40 }, (_, i) => valueAt((i % 30) / 30, i / 30 / 40)),
  width: 30,
  height: 40,
});
const isBody = (x: number, y: number) => (Math.abs(x - 0.5) < 0.2 && y > 0.2 ? 1 : 0);
const person = plane(isBody);

function pose(): BodyPoseGeom {
  const keypoints = new Float32Array(99);
  [0.3, 0.42, 0.5, 0.5, 0.5, 0.5, 0.55, 0.7, 0.84, 0.86, 0.88].forEach((y, pair) => {
    for (const side of [0, 1]) keypoints.set([0.5 + (side ? -0.14 : 0.14), y, 1], 3 * (11 + 2 * pair + side));
  });
  const lines = { shoulderY: 0.3, hipY: 0.55, kneeY: 0.7, ankleY: 0.84 };
  return { ...lines, keypoints, maskData: person.data, maskWidth: 30, maskHeight: 40 };
}

test.each<[StageName, Partial<ProcessParams>]>([
  ['body', { bodySlim: 1, armSlim: 0.5, longLeg: 1 }],
  ['clothing', { clothingFineWrinkleStrength: 1, clothingCoarseWrinkleStrength: 1, clothingScope: 'upper' }],
  ['image', { bgCleanupStrength: 1 }],
  ['image', { bgEvenLightStrength: 1 }],
  ['image', { bgReplaceColor: '#1d4f91', bgReplaceOpacity: 1, bgReplaceFeather: 0.5 }],
  ['image', { skyReplacePreset: 'sunset', skyReplaceStrength: 1 }],
])('"%s" with %o makes the same of a photo and of a turned part of it', async (name, params) => {
  const stage = STAGES.find((one) => one.name === name)!;
  const none = plane(() => 0);
  const parts = { person, clothing: person, hair: none, faceSkin: none, bodySkin: none };
  const findings = openFindings(`parts ${JSON.stringify(params)}`, {
    ...{ faceBoxes: [], parts, pose: pose() },
    sky: plane((_, y) => Math.max(0, 1 - 3 * y)),
  });
  await findings.ensure(neededFindings(params), { samples: rgb, ...PHOTO });

  /** The stage's frame of the photo as the edit shows it. */
  const run = async (geometry: EditGeometry) => {
    const frame = applyGeometry(rgb, PHOTO.width, PHOTO.height, geometry);
    const context: RenderContext = {
      ...wholePhoto(frame),
      findings: findings.known,
      photoToBuffer: pictureToFrame(displayedFrame(PHOTO, geometry), UNIT),
      placement: {
        ...placementOf(frame, defaultGeometry()),
        sourceLongEdge: 400,
      },
    };
    const result = await stage.run({ ...frame, owned: false }, params, context);
    expect(result.lacked ?? []).toEqual([]);
    return { ...frame, before: frame.rgb, rgb: result.rgb!, reach: stage.reach(params, context) };
  };
  const turned = { ...defaultGeometry(), rotation: 90 as const };
  const whole = await run(turned);
  const crop = { x: 0.25, y: 0.2, width: 0.6, height: 0.7 };
  const part = await run({ ...turned, crop });

  const [left, top] = [crop.x * whole.width, crop.y * whole.height].map(Math.round);
  const margin = Math.ceil(part.reach);
  let [apart, changed] = [0, 0];
  for (let y = margin; y < part.height - margin; y++) {
    for (let x = margin; x < part.width - margin; x++) {
      for (let c = 0; c < 3; c++) {
        const [here, there] = [3 * (y * part.width + x) + c, 3 * ((y + top) * whole.width + x + left) + c];
        apart = Math.max(apart, Math.abs(part.rgb[here] - whole.rgb[there]));
        changed = Math.max(changed, Math.abs(part.rgb[here] - part.before[here]));
      }
    }
  }
  expect(changed).toBeGreaterThan(0.02);
  expect(apart).toBeLessThan(2e-3);
});
