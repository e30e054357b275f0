import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import {
  assessPrivateReshapeEval,
  defaultReshapeGoldDir,
  detectContourPeaks,
  displacementPercentileInRegion,
  evaluateLiquifyAcceptance,
  loadJsonFile,
  loadReshapeEvalThresholds,
  makeHorizontalFoldSourceMap,
  makeIdentitySourceMap,
  measureSourceMap,
  minSourceMapJacobianDet,
  normalizeProfileToUnitPeak,
  PRIVATE_EVAL_NOT_RUN,
  ringBandVariance,
  validateReshapeGoldManifest,
  type ReshapeGoldManifest,
} from './quality-metrics';

const manifest = loadJsonFile<ReshapeGoldManifest>(join(defaultReshapeGoldDir(), 'manifest.json'));
const thresholds = loadReshapeEvalThresholds();

test('a fold and a shift show in the map, and nothing does in one that keeps all places', () => {
  const still = { maxDisplacementPx: 0, identityMaxErrorPx: 0, negativeOrZeroJacobianCells: 0 };
  expect(measureSourceMap(makeIdentitySourceMap(16, 12), 16, 12)).toEqual(still);
  const folded = measureSourceMap(makeHorizontalFoldSourceMap(20, 10, 9.5), 20, 10);
  expect(folded.negativeOrZeroJacobianCells).toBeGreaterThan(0);
  expect(folded.maxDisplacementPx).toBe(19);

  const shifted = makeIdentitySourceMap(32, 40).map((value, i) => (i % 2 && value >= 18 ? value - 2 : value));
  const p99 = (y0: number, y1: number) =>
    displacementPercentileInRegion(shifted, 32, 40, { x0: 8, x1: 24, y0, y1 }, 0.99);
  expect([p99(30, 39), p99(0, 6)]).toEqual([2, 0]);
});

test('what the product does is accepted, and each fault has its name', () => {
  const good = { vacancyFillEnabled: false, jacobianMinDet: 1, collarDispP99Px: 0, farBgDispP99Px: 0 };
  const jacobianMinDet = minSourceMapJacobianDet(makeIdentitySourceMap(32, 40), 32, 40);
  expect(evaluateLiquifyAcceptance({ ...good, jacobianMinDet })).toEqual({ ok: true, failures: [] });
  const bad = { vacancyFillEnabled: true, jacobianMinDet: 0, collarDispP99Px: 0.6, farBgDispP99Px: 0.4 };
  expect(evaluateLiquifyAcceptance(bad).failures).toEqual([
    'A1_VACANCY_FILL_ENABLED',
    'A2_JACOBIAN_MIN_DET',
    'A4_COLLAR_P99',
    'A5_FAR_BACKGROUND_P99',
  ]);
});

/** How steep a picture is in which soft edges stand at these places. */
function edges(length: number, softness: number, places: number[]) {
  const light = (x: number) => places.reduce((sum, at) => sum + 1 / (1 + Math.exp((at - x) / softness)), 0);
  return Float32Array.from({ length }, (_, x) => Math.abs(light(x + 1) - light(x - 1)) / places.length);
}

test('an edge is one peak, a doubled one two, also when it is blurred', () => {
  const count = (profile: Float32Array) =>
    detectContourPeaks(normalizeProfileToUnitPeak(profile), thresholds.doublePeakDetector).length;
  expect(count(edges(64, 2.2, [32]))).toBe(1);
  expect(count(edges(64, 1.6, [24, 40]))).toBe(2);
  const sharp = edges(80, 1.2, [28, 48]);
  const blurred = sharp.map((value, i) => ((sharp[i - 1] ?? value) + value + (sharp[i + 1] ?? value)) / 3);
  expect(ringBandVariance(blurred)).toBeLessThan(ringBandVariance(sharp));
  expect(count(blurred)).toBe(2);
  expect(count(new Float32Array(64))).toBe(0);
});

test('the committed thresholds are those of the live calibration', () => {
  expect(thresholds.calibrationRef).toBe(RESHAPE_CALIBRATION_VERSION);
  expect(thresholds.privateEval.missingStatus).toBe(PRIVATE_EVAL_NOT_RUN);
});

test('a manifest names each photo once, by a path that stays in its folder', () => {
  expect(validateReshapeGoldManifest(manifest)).toEqual({ ok: true, issues: [] });
  const [first, ...others] = manifest.assets;
  const codes = (changed: object) =>
    validateReshapeGoldManifest({ assets: [...others, { ...first, ...changed }] }).issues.map(
      ({ code }) => code,
    );
  for (const relativePath of ['/a.jpg', 'C:\\a.jpg', '\\\\host\\a.jpg', 'file:///a.jpg', 'b\\..\\..\\a.jpg'])
    expect(codes({ relativePath })).toEqual(['UNSAFE_PATH']);
  expect(codes({ assetKey: others[0].assetKey })).toEqual(['DUPLICATE_ASSET_KEY']);
  expect(codes({ sha256: 'deadbeef' })).toEqual(['BAD_SHA256']);
});

test('photos that are missing were not looked at, or fail whoever needs them', () => {
  const missingAssetKeys = manifest.assets.map(({ assetKey }) => assetKey);
  expect(assessPrivateReshapeEval(manifest, { PELLUX_RESHAPE_EVAL_ROOT: ' ' })).toEqual({
    status: PRIVATE_EVAL_NOT_RUN,
    missingAssetKeys,
    requirePrivate: false,
  });
  expect(assessPrivateReshapeEval(manifest, { REQUIRE_PRIVATE_RESHAPE_EVAL: '1' })).toEqual({
    status: 'failed',
    missingAssetKeys,
    requirePrivate: true,
  });
});
