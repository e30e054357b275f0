/*
 * Checks which parameters travel when an edit is copied to another photo. Small partial records
 * stand in for full parameter sets, and each test compares the merged result with the target, so
 * that a key copied too many or too few shows.
 */
import { expect, test } from 'vitest';
import { applyAbsoluteColorSyncParams, mergeParamsBySyncCategories, paramsForOthers } from './edit-sync';
import type { ProcessParams } from './process-params';

const record = (values: object) => values as ProcessParams;
const layer = () => ({ params: { exposure: 0.3 } });

test('each category copies its own keys alone, null included', () => {
  const base = record({ exposure: 0.2, skinWhitenStrength: 0.4, bgReplaceColor: '#ffffff', sharpen: 0.1 });
  const source = record({
    exposure: 0.9,
    skinWhitenStrength: 0.05,
    slimFace: 0.5,
    perFaceReshape: null,
    bgReplaceColor: null,
    clothingScope: 'upper',
  });
  const merged = (...categories: string[]) => mergeParamsBySyncCategories(base, source, categories);
  // The source has no `sharpen`, so the base's 0.1 stays although it is a colour key.
  expect(merged('color')).toEqual({ ...base, exposure: 0.9 });
  // A null is a value of its own here and must arrive; only an absent key leaves the base alone.
  expect(merged('portrait')).toEqual({
    ...base,
    skinWhitenStrength: 0.05,
    slimFace: 0.5,
    perFaceReshape: null,
  });
  expect(merged('image', 'clothing')).toEqual({ ...base, bgReplaceColor: null, clothingScope: 'upper' });
  // Neither name has parameter keys, so nothing is copied and no error is thrown.
  expect(merged('geometry', 'unheard-of')).toEqual(base);
});

test('layered colour stays the target’s, and nothing copied is shared', () => {
  const source = record({ exposure: 0.45, hslBandSaturation: [9], localAdjustments: [layer()] });
  const target = record({ exposure: 0, hslBandSaturation: [0.1] });
  const synced = applyAbsoluteColorSyncParams(target, source);
  expect(synced).toEqual({ ...target, localAdjustments: [layer()] });
  // Writes deep into the result; a shallow copy would change the source's layer as well.
  synced.localAdjustments![0].params.exposure = 1;
  expect(source.localAdjustments).toEqual([layer()]);
});

// An only face's own 0.6 replaces the general 0.1; with two faces the general value stays.
test.each([
  ['one face', 1, 0.6],
  ['several', 2, 0.1],
])('of a photo with %s, no single face goes along, nor whose it is', (_, faceCount, slimFace) => {
  const source = record({
    slimFace: 0.1,
    reshapeTarget: 'face',
    reshapeFaceIndex: 0,
    perFaceReshape: { 0: { slimFace: 0.6 } },
    ...(faceCount === 1 && { perGroupReshape: { male: { slimFace: 0.1 } } }),
    faceGroupTags: { 0: 'male' },
  });
  const target = record({
    perFaceReshape: { 1: { chin: 1 } },
    perGroupReshape: { female: { chin: 1 } },
    faceGroupTags: { 0: 'child', 1: 'female' },
  });
  const synced = mergeParamsBySyncCategories(target, paramsForOthers(source, faceCount), ['portrait']);
  // The nulls must overwrite the target's own face and group sliders, which would otherwise win
  // over the copied ones. The tags are left out of the source, so the target keeps its own.
  expect(synced).toMatchObject({
    slimFace,
    reshapeTarget: 'all',
    reshapeFaceIndex: null,
    perFaceReshape: null,
    perGroupReshape: null,
    faceGroupTags: target.faceGroupTags!,
  });
});
