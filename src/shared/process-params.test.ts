import { describe, expect, test } from 'vitest';
import {
  extractBodySlimParams,
  extractClothingBeautifyParams,
  extractFaceReshapeParams,
  extractImageBeautifyParams,
  FACE_RESHAPE_DEFAULTS,
  isBodySlimIdentity,
  isClothingBeautifyIdentity,
  isFaceReshapeIdentity,
  isImageBeautifyIdentity,
  type ProcessParams,
} from './process-params';

describe('sections of the edit parameters', () => {
  test('missing and null keys take the defaults, other keys stay out', () => {
    const stored = {
      exposure: 0.4,
      bgReplaceOpacity: null,
      skyReplaceStrength: 0,
    } as unknown as ProcessParams;
    expect(extractImageBeautifyParams(stored)).toEqual({
      bgCleanupStrength: 0,
      bgEvenLightStrength: 0,
      bgReplaceColor: null,
      bgReplaceOpacity: 0.85,
      bgReplaceBlend: 'normal',
      bgReplaceFeather: 0.3,
      skyReplacePreset: null,
      skyReplaceStrength: 0,
    });
    expect(extractFaceReshapeParams({ chin: -0.1 })).toEqual({ ...FACE_RESHAPE_DEFAULTS, chin: -0.1 });
  });

  const reshape = (params: Partial<ProcessParams>) => isFaceReshapeIdentity(extractFaceReshapeParams(params));
  const body = (params: Partial<ProcessParams>) => isBodySlimIdentity(extractBodySlimParams(params));
  const image = (params: Partial<ProcessParams>) =>
    isImageBeautifyIdentity(extractImageBeautifyParams(params));
  const clothing = (params: Partial<ProcessParams>) =>
    isClothingBeautifyIdentity(extractClothingBeautifyParams(params));

  test.each([
    ['no reshape', reshape, {}, true],
    ['a shorter chin', reshape, { chin: -0.1 }, false],
    ['slimming below zero', body, { bodySlim: -0.2, armSlim: -0.2, longLeg: -0.2 }, true],
    ['a slimmer calf', body, { calfSlim: 0.1 }, false],
    ['a sky strength without a sky', image, { skyReplaceStrength: 1, bgReplaceOpacity: 1 }, true],
    ['a background colour', image, { bgReplaceColor: '#ffffff' }, false],
    ['a sky', image, { skyReplacePreset: 'rose' }, false],
    ['a cleaner background', image, { bgCleanupStrength: 0.1 }, false],
    ['a clothing scope alone', clothing, { clothingScope: 'upper' }, true],
    ['smoother clothes', clothing, { clothingCoarseWrinkleStrength: 0.1 }, false],
  ] satisfies [string, (params: Partial<ProcessParams>) => boolean, Partial<ProcessParams>, boolean][])(
    'identity of %s',
    (_name, isIdentity, params, expected) => expect(isIdentity(params)).toBe(expected),
  );
});
