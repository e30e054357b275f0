import { existsSync } from 'node:fs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { clothingMattingOnnxPath } from '../clothing-matting-engine';
import { rotateRgb } from '../geometry';
import { hairMattingOnnxPath } from '../hair-matting';
import { isYunetBundled } from '../yunet-face-detector';
import { openFindings } from './photo-findings';

const hasModels = isYunetBundled() && [hairMattingOnnxPath(), clothingMattingOnnxPath()].every(existsSync);

async function photo(turn: 0 | 90 | 180 | 270) {
  const picture = sharp('tests/fixtures/astronaut.jpg').raw();
  const { data, info } = await picture.toBuffer({ resolveWithObject: true });
  const rgb = Float32Array.from(data, (value) => value / 255);
  return rotateRgb(rgb, info.width, info.height, turn);
}

test.skipIf(!hasModels)(
  'people are found where they are, whichever way up the photo lies',
  async () => {
    // Places in the upright picture: face, hair, suit, the shuttle behind her.
    const places = { face: [0.44, 0.22], hair: [0.52, 0.08], suit: [0.5, 0.75], behind: [0.8, 0.2] } as const;
    for (const turn of [0, 90, 180, 270] as const) {
      const { rgb, width, height } = await photo(turn);
      const findings = openFindings(`astronaut ${turn}`);
      await findings.ensure(['faceBoxes', 'person', 'parts'], { samples: rgb, width, height });
      const { faceBoxes, person, parts } = findings.known;
      const turned = ([x, y]: readonly [number, number]) =>
        ({ 0: [x, y], 90: [1 - y, x], 180: [1 - x, 1 - y], 270: [y, 1 - x] })[turn];
      const at = (plane: MattePlane, place: keyof typeof places) => {
        const [x, y] = turned(places[place]);
        return Math.round(planeValueAt(plane, x, y));
      };
      const [x, y] = turned(places.face);
      expect(faceBoxes).toHaveLength(1);
      const [{ left, top, right, bottom }] = faceBoxes!;
      expect(left < x && x < right && top < y && y < bottom).toBe(true);
      const names = Object.keys(places) as (keyof typeof places)[];
      expect(names.map((name) => at(person!, name))).toEqual([1, 1, 1, 0]);
      expect(names.map((name) => at(parts!.faceSkin, name))).toEqual([1, 0, 0, 0]);
      expect(names.map((name) => at(parts!.hair, name))).toEqual([0, 1, 0, 0]);
      expect(names.map((name) => at(parts!.clothing, name))).toEqual([0, 0, 1, 0]);
    }
  },
  60_000,
);
