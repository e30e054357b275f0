/*
 * Draws a set of portraits into a temporary folder, spoils some of them and lets the detector
 * loose on the rest. The folder reaches the helpers through an environment variable, so it must be
 * set before the portraits are drawn or their faces read. The faces known from the drawing are
 * then compared with those read after the run, and the summary has to name the pictures that gave
 * none.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { drawScorecard } from '../../scripts/drawn-scorecard';
import { run } from '../../scripts/private-scorecard-detect';
import { readFaces, SCORECARD_ASSETS } from '../../scripts/reshape-workspace';

const MODEL = 'resources/mediapipe/models/face_landmarker.task';
const [damaged, missing, , couple] = SCORECARD_ASSETS;

let root = '';
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(root, { recursive: true, force: true });
});

test('the faces of portraits are found where they are, and what is no picture is told', async () => {
  root = await mkdtemp(join(tmpdir(), 'pellux-detect-'));
  vi.stubEnv('PELLUX_RESHAPE_EVAL_ROOT', root);
  await drawScorecard({ width: 600, height: 750 });
  // Read before the run, so that the places of the drawn faces are at hand for comparison
  // afterwards.
  const drawn = await readFaces(couple);
  for (const name of SCORECARD_ASSETS.slice(4)) await rm(join(root, name));
  await rm(join(root, missing));
  await writeFile(join(root, damaged), 'no picture');

  await run(MODEL, root, join(root, 'preview'));
  const summary = JSON.parse(await readFile(join(root, 'preview/detect-summary.json'), 'utf8'));
  expect(summary.slice(0, 2)).toEqual([
    { file: damaged, faces: 0, error: 'imread_failed' },
    { file: missing, faces: 0, error: 'missing' },
  ]);
  expect(summary[3]).toMatchObject({ file: couple, faces: 2 });
  for (const face of await readFaces(couple)) {
    // The mean offset is a share of the drawn face's width: 4 pixels on a face 100 wide make 0.04,
    // which passes. The nearest drawn face counts, so the order of the two does not matter.
    const away = drawn.map(({ landmarks, width }) => {
      const offsets = landmarks.map((value, i) => Math.abs(value - face.landmarks[i]) / width);
      return offsets.reduce((sum, offset) => sum + offset, 0) / offsets.length;
    });
    expect(Math.min(...away)).toBeLessThan(0.05);
  }
});
