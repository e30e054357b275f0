import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { planeValueAt } from '#shared/plane-value';
import { drawPortrait } from '../../../../tests/support/portrait';
import { blueIsSky } from '../../../../tests/support/sky-model';
import { openFindings } from './photo-findings';

/** Some machines have the sky's own model. */
const own = vi.hoisted(() => ({ model: 'none' }));
vi.mock('../sky-matting', () => ({ skyMattingOnnxPath: () => own.model }));

/** Places in the drawing. The last ones lie close to the edge of hair and hills. */
const SKY = [[0.02, 0.02], [0.98, 0.05], [0.3, 0.4], [0.47, 0.35], [0.735, 0.35], [0.2, 0.46]]; // prettier-ignore
const REST = [[0.6, 0.4], [0.6, 0.9], [0.1, 0.8], [0.95, 0.7], [0.49, 0.35], [0.715, 0.35], [0.2, 0.5]]; // prettier-ignore

/** As the camera saw it, held upright or on its side. */
async function draw(isOnSide: boolean, outdoors = true) {
  const drawing = await drawPortrait({ outdoors }).png().toBuffer();
  const picture = sharp(drawing)
    .removeAlpha()
    .rotate(isOnSide ? 270 : 0)
    .raw();
  const { data, info } = await picture.toBuffer({ resolveWithObject: true });
  return { samples: new Uint8Array(data), width: info.width, height: info.height };
}

test.each([
  ['an upright photo', false, 0],
  ['a photo that was turned upright', true, 90],
  ['a photo that was laid on its side', false, 270],
] as const)(
  'without a model of its own, the sky of %s ends where people and hills begin',
  async (name, isOnSide, turn) => {
    const findings = openFindings(name);
    findings.turnTo(turn);
    await findings.ensure(['sky'], await draw(isOnSide));
    const sky = findings.known.sky!;
    const skyAt = ([x, y]: number[]) =>
      Math.round(isOnSide ? planeValueAt(sky, y, 1 - x) : planeValueAt(sky, x, y));
    expect([SKY.map(skyAt), REST.map(skyAt)]).toEqual([SKY.map(() => 1), REST.map(() => 0)]);
  },
);

test('before a plain wall there is no sky', async () => {
  const findings = openFindings('indoors');
  await findings.ensure(['sky'], await draw(false, false));
  expect(findings.known.sky).toBeNull();
});

test('where the sky has its own model, that one alone looks', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-sky-'));
  own.model = join(folder, 'blue.onnx');
  writeFileSync(own.model, blueIsSky());
  const skyOf = async (...colour: number[]) => {
    const findings = openFindings(`all ${colour}`);
    const rgb = Float32Array.from({ length: 3 * 60 * 40 }, (_, i) => colour[i % 3]);
    await findings.ensure(['sky'], { rgb, width: 60, height: 40 });
    expect(Object.keys(openFindings(`all ${colour}`).known)).toEqual(['sky']);
    return findings.known.sky;
  };
  expect([await skyOf(0.1, 0.3, 0.9), await skyOf(0.9, 0.3, 0.1)]).toEqual([
    expect.objectContaining({ width: 60, height: 40 }),
    null,
  ]);
  rmSync(folder, { recursive: true });
});
