/*
 * Runs the real models on a portrait and checks what they find at known places, with the photo
 * turned, mirrored, darkened, without colour or set beside a smaller copy of itself. Most tests go
 * through openFindings, so they cover the finders' order and turning as well; the mirrored one
 * calls the engine for the masks directly. All are skipped where the model files are absent.
 */
import { existsSync } from 'node:fs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { Rotation } from '#shared/editor-types';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { rotateRgb } from '../geometry';
import { hairMattingOnnxPath } from '../hair-matting';
import { computePersonParts } from '../hair-matting-engine';
import { isYunetBundled } from '../yunet-face-detector';
import { openFindings } from './photo-findings';

const hasModels = isYunetBundled() && existsSync(hairMattingOnnxPath());

async function photo(turn: Rotation) {
  const picture = sharp('tests/fixtures/astronaut.jpg').raw();
  const { data, info } = await picture.toBuffer({ resolveWithObject: true });
  // Bytes become floats from 0 to 1.
  const rgb = Float32Array.from(data, (value) => value / 255);
  return rotateRgb(rgb, info.width, info.height, turn);
}

test.skipIf(!hasModels)(
  'people are found where they are, on whichever side the photo lies',
  async () => {
    // Places in the upright picture: face, hair, suit, the shuttle behind her.
    const places = { face: [0.44, 0.22], hair: [0.52, 0.08], suit: [0.5, 0.75], behind: [0.8, 0.2] } as const;
    for (const turn of [90, 270] as const) {
      const { rgb, width, height } = await photo(turn);
      const findings = openFindings(`astronaut ${turn}`);
      await findings.ensure(['faceBoxes', 'person', 'parts', 'skin'], { samples: rgb, width, height });
      const { faceBoxes, person, parts, skin } = findings.known;
      // Takes a place along with the photo: at 90 the face at 0.44, 0.22 goes to 0.78, 0.44, and
      // at 270 to 0.22, 0.56.
      const turned = ([x, y]: readonly [number, number]) => (turn === 90 ? [1 - y, x] : [y, 1 - x]);
      const at = (plane: MattePlane, place: keyof typeof places) => {
        const [x, y] = turned(places[place]);
        // Rounding makes 0.5 the border between found and not found, so soft masks compare with
        // plain 0 and 1.
        return Math.round(planeValueAt(plane, x, y));
      };
      const [x, y] = turned(places.face);
      expect(faceBoxes).toHaveLength(1);
      const [{ left, top, right, bottom }] = faceBoxes!;
      expect(left < x && x < right && top < y && y < bottom).toBe(true);
      const names = Object.keys(places) as (keyof typeof places)[];
      // The order is that of the places: face, hair, suit, behind.
      expect(names.map((name) => at(person!, name))).toEqual([1, 1, 1, 0]);
      // The suit has the colour of skin.
      expect(names.map((name) => at(skin!, name))).toEqual([1, 0, 0, 0]);
      expect(names.map((name) => at(parts!.faceSkin, name))).toEqual([1, 0, 0, 0]);
      expect(names.map((name) => at(parts!.hair, name))).toEqual([0, 1, 0, 0]);
      expect(names.map((name) => at(parts!.clothing, name))).toEqual([0, 0, 1, 0]);
    }
  },
  60_000,
);

test.skipIf(!hasModels)(
  'people lie neither to the left nor to the right of where they are: a mirrored photo has the mirrored masks',
  async () => {
    const { rgb, width, height } = await photo(0);
    const mirrored = rgb.map((_, at) => {
      const [pixel, channel] = [Math.floor(at / 3), at % 3];
      // Mirrors within the row and keeps the channel: in a photo 5 wide, pixel 6 in column 1 reads
      // pixel 8 in column 3.
      return rgb[3 * (pixel - 2 * (pixel % width) + width - 1) + channel];
    });
    const [own, other] = await Promise.all(
      [rgb, mirrored].map((pixels) => computePersonParts(hairMattingOnnxPath(), pixels, width, height)),
    );
    for (const name of ['person', 'hair', 'faceSkin', 'clothing'] as const) {
      /** How far the masks are apart, once both have moved by so much of the photo's width. */
      const apart = (moved: number) => {
        // A mask that lies too far right does so in both photos, and mirroring doesn't undo it.
        // The two then agree best when both are read that much further right, so the best move
        // tells the error.
        let sum = 0;
        // The margin of 0.1 keeps even the largest move, 2/256, within the photo.
        for (let y = 0.1; y < 0.9; y += 0.01)
          for (let x = 0.1; x < 0.9; x += 0.005)
            sum += Math.abs(
              planeValueAt(own[name], x + moved, y) - planeValueAt(other[name], 1 - x + moved, y),
            );
        return sum;
      };
      const moves = [-2, -1, 0, 1, 2].map((cells) => cells / 256);
      const distances = moves.map(apart);
      // Already a step of 1/256 of the width to either side must fit worse than none.
      expect(moves[distances.indexOf(Math.min(...distances))]).toBe(0);
    }
  },
  60_000,
);

const darker = (rgb: Float32Array) => rgb.map((value) => value / 4);
/**
 * All three channels take the green of their pixel: index 5 reads index 4.
 */
const grey = (rgb: Float32Array) => rgb.map((_, at) => rgb[at - (at % 3) + 1]);
test.skipIf(!hasModels).each([
  ['in shade', darker],
  ['without colour', grey],
])(
  'skin is found %s too',
  async (name, change) => {
    const { rgb, width, height } = await photo(0);
    const findings = openFindings(name);
    await findings.ensure(['skin'], { samples: change(rgb), width, height });
    // The same place on the face as above, in the upright photo.
    expect(planeValueAt(findings.known.skin!, 0.44, 0.22)).toBeGreaterThan(0.7);
  },
  120_000,
);

test.skipIf(!hasModels)(
  'who stands far behind somebody near is a person as well',
  async () => {
    const person = (size: number) => sharp('tests/fixtures/astronaut.jpg').resize(size).toBuffer();
    const [near, far] = [await person(800), await person(200)];
    // The far one spans 60 to 260 across and the near one starts at 400, so neither covers the
    // other.
    const picture = sharp({ create: { width: 1200, height: 800, channels: 3, background: '#7d8a94' } });
    const both = picture.composite([
      { input: near, left: 400, top: 0 },
      { input: far, left: 60, top: 200 },
    ]);
    const { data, info } = await both.removeAlpha().raw().toBuffer({ resolveWithObject: true });
    const findings = openFindings('two astronauts');
    // Bytes this time, not floats: findings take both.
    const samples = new Uint8Array(data);
    await findings.ensure(['faceBoxes', 'paintedFaces'], { samples, width: info.width, height: info.height });
    const { faceBoxes, paintedFaces } = findings.known;
    expect(faceBoxes).toHaveLength(2);
    // Being small beside a large face must not make somebody count as painted.
    expect(paintedFaces).toEqual([]);
  },
  60_000,
);
