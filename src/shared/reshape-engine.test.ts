import { expect, test } from 'vitest';
import { faceReshapeOptionsFromParams, type ProcessParams } from './process-params';
import {
  buildReshapeEngineBinding,
  fnv1aHex32,
  normalizeParamsForReshapeReplay,
  type ReshapeEngineBinding,
} from './reshape-engine';

test('the hash covers the moved sliders, sorted without regard to case', () => {
  // Published FNV-1a vectors.
  expect(['', 'a', 'foobar'].map(fnv1aHex32)).toEqual(['811c9dc5', 'e40c292c', 'bf9cf968']);
  const hash = (params: Partial<ProcessParams>) => buildReshapeEngineBinding(params).controlFieldHash;
  expect(hash({})).toBe(fnv1aHex32('mlsSimilarity|2026-07-d15-s|2'));
  expect(hash({ eyeDistance: 0.03125, eyebrowHeight: -0.25, chin: -0 })).toBe(
    fnv1aHex32('mlsSimilarity|2026-07-d15-s|2|eyebrowHeight:-0.2500|eyeDistance:0.0313'),
  );
});

const binding = (values: Partial<ReshapeEngineBinding>): ReshapeEngineBinding => ({
  kernelId: 'mlsSimilarity',
  calibrationVersion: '2026-07-d15-s',
  engineVersion: 2,
  controlFieldHash: 'abc',
  ...values,
});

test.each<[string, Partial<ProcessParams>, unknown, string, true | null]>([
  ['from before there was a choice', { slimJaw: 0.8 }, undefined, 'mlsRigid', true],
  ['that names its engine', { reshapeKernel: 'mlsRigid' }, binding({}), 'mlsSimilarity', null],
  ['of the old calibration', {}, binding({ calibrationVersion: '2026-07-d14-e' }), 'mlsSimilarity', true],
  ['with a kernel alone', { reshapeKernel: 'tpsRegularized' }, null, 'tpsRegularized', null],
  ['with a damaged binding', {}, { ...binding({}), engineVersion: '2' }, 'mlsRigid', true],
])('an edit %s keeps its warp', (_name, stored, storedBinding, kernel, legacy) => {
  const replay = normalizeParamsForReshapeReplay(stored, storedBinding);
  expect(replay.params).toEqual({ ...stored, reshapeKernel: kernel, reshapeEvalLegacy: legacy });
  expect(replay.reshapeEngine.kernelId).toBe(kernel);
  expect(faceReshapeOptionsFromParams(replay.params).reshapeEvalLegacy).toBe(legacy ?? undefined);
  expect(normalizeParamsForReshapeReplay(replay.params, replay.reshapeEngine)).toEqual(replay);
});
