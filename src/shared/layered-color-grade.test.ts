import { describe, expect, test } from 'vitest';
import {
  aestheticFromAutoColorParams,
  cloneManualDelta,
  combineColorGrade,
  composeSharedParamsWithPerImageAi,
  hydratePersistedLayers,
  identityManualDelta,
  manualDeltaFromFinalBand,
  manualDeltaFromFinalScalar,
  photoGradeRecipeFingerprint,
  removeEffectiveAiPop,
  resetManualHsl,
  syncParamsFromLayers,
  type AiAesthetic,
  type ManualDelta,
} from './layered-color-grade';
import type { ProcessParams } from './process-params';

const bands = (...values: number[]) => Array.from({ length: 8 }, (_, band) => values[band] ?? 0);
const manual = (values: Partial<ManualDelta>): ManualDelta => ({ ...identityManualDelta(), ...values });
const params = (values: Partial<ProcessParams>) => values as ProcessParams;
const ai: AiAesthetic = aestheticFromAutoColorParams({
  blacks: -0.12,
  hslBandSaturation: bands(0.45),
  hslBandLightness: bands(-0.2),
});

describe('two colour layers', () => {
  test('only the sum is clamped, and other edits pass through', () => {
    const synced = syncParamsFromLayers(
      params({ slimFace: 0.4 }),
      ai,
      manual({ exposure: 0.2, blacks: 1.12, hslBandSaturation: bands(0.8, 0.1) }),
    );
    expect(synced).toMatchObject({ slimFace: 0.4, exposure: 0.2, blacks: 1 });
    expect(synced.hslBandSaturation).toEqual(bands(1, 0.1));
  });

  test('a slider shows what it was set to, in whatever order the sliders moved', () => {
    const exposure = (delta: ManualDelta) => manualDeltaFromFinalScalar(delta, 'exposure', 0.3, ai);
    const blacks = (delta: ManualDelta) => manualDeltaFromFinalScalar(delta, 'blacks', 1, ai);
    const band = (delta: ManualDelta) => manualDeltaFromFinalBand(delta, 'hslBandSaturation', 0, 0.55, ai);
    const one = band(blacks(exposure(identityManualDelta())));
    expect(one).toEqual(exposure(blacks(band(identityManualDelta()))));
    expect(one.blacks).toBeCloseTo(1.12);
    const shown = combineColorGrade(ai, one);
    expect(shown).toMatchObject({ exposure: 0.3, blacks: 1 });
    expect(shown.hslBandSaturation[0]).toBeCloseTo(0.55);
  });

  test('a reset of the HSL keeps the AI colour and the other sliders', () => {
    const delta = manual({ exposure: 0.2, hslSaturation: 0.2, hslBandSaturation: bands(0.1) });
    const shown = combineColorGrade(ai, resetManualHsl(delta));
    expect(shown).toMatchObject({ exposure: 0.2, hslSaturation: 0, hslBandSaturation: bands(0.45) });
  });

  test('the AI share comes off combined numbers', () => {
    const removed = removeEffectiveAiPop(
      params({ exposure: 0.4, blacks: -0.12, hslBandSaturation: bands(0.55) }),
      ai,
    );
    expect(removed).toMatchObject({ exposure: 0.4, blacks: 0 });
    expect(removed.hslBandSaturation[0]).toBeCloseTo(0.1);
  });

  test('copies share no bands', () => {
    const delta = identityManualDelta();
    cloneManualDelta(delta).hslBandHue[0] = 1;
    const synced = syncParamsFromLayers(params({}), null, delta);
    (synced.hslBandHue as number[])[0] = 1;
    expect(delta).toEqual(identityManualDelta());
  });
});

describe('stored colour', () => {
  const combined = params({
    exposure: 0.2,
    blacks: -0.12,
    hslBandHue: bands(0.1),
    hslBandSaturation: bands(0.45),
    hslBandLightness: bands(-0.2),
  });

  test.each([
    [false, 'v1-manual-only', 0.45, undefined],
    [true, 'v1-split-heuristic', 0, 0.45],
  ])('without layers and AI colour %s, numbers stay as they were', (autoColorApplied, mode, own, fromAi) => {
    const read = hydratePersistedLayers({ params: combined, autoColorApplied });
    expect(read.compatMode).toBe(mode);
    expect(read.params).toMatchObject(combined);
    expect(read.manualDelta).toMatchObject({ exposure: 0.2, hslBandHue: bands(0.1) });
    expect(read.manualDelta.hslBandSaturation[0]).toBe(own);
    expect(read.aiAesthetic?.hslBandSaturation[0]).toBe(fromAi);
  });

  const layers = { manualDelta: { hslBandSaturation: [0.25, 'x'] }, aiAesthetic: ai };
  test.each([
    ['layers win over combined numbers', true, layers, 0.7],
    ['an AI layer counts only while applied', false, layers, 0.25],
    ['unusable layers are made anew', false, { manualDelta: [1], aiAesthetic: 3 }, 0.45],
  ])('%s', (_name, autoColorApplied, stored, saturation) => {
    const read = hydratePersistedLayers({
      params: combined,
      autoColorApplied,
      gradeSchemaVersion: 2,
      ...stored,
    });
    expect(read.params.hslBandSaturation).toEqual(bands(saturation));
  });
});

test('a shared recipe keeps the AI colour of each photo', () => {
  const photoAi = aestheticFromAutoColorParams({ hslBandSaturation: bands(0, 0.55), strength: 0.8 });
  const composed = composeSharedParamsWithPerImageAi(
    params({ exposure: 0.99, hslBandSaturation: bands(9, 9, 9), sharpen: 0.4 }),
    photoAi,
    manual({ exposure: 0.2, hslBandSaturation: bands(0.25) }),
  );
  expect(composed.params).toMatchObject({
    exposure: 0.2,
    sharpen: 0.4,
    hslBandSaturation: bands(0.25, 0.55),
  });
  expect(composed.aiAesthetic).toEqual(photoAi);
});

test('equal recipes have one fingerprint, whatever order their keys were written in', () => {
  const print = (manualDelta: ManualDelta, aiAesthetic: AiAesthetic | null) =>
    photoGradeRecipeFingerprint({ autoColorApplied: true, manualDelta, aiAesthetic });
  const delta = manual({ exposure: 0.2 });
  const reordered = Object.fromEntries(Object.entries(delta).reverse()) as ManualDelta;
  expect(print(reordered, { ...ai, hslBandHue: [...ai.hslBandHue] })).toBe(print(delta, ai));
  const others = [print(identityManualDelta(), ai), print(delta, null), print(delta, { ...ai, blacks: 0 })];
  expect(others).not.toContain(print(delta, ai));
});
