import { describe, expect, test } from 'vitest';
import {
  clearFaceReshapeKeysAcrossScopes,
  extractBodySlimParams,
  extractClothingBeautifyParams,
  extractFaceReshapeParams,
  extractImageBeautifyParams,
  FACE_RESHAPE_DEFAULTS,
  faceReshapeOptionsFromParams,
  hasAnyFaceReshapeWork,
  hasFaceReshapeKeysWork,
  isBodySlimIdentity,
  isClothingBeautifyIdentity,
  isFaceReshapeIdentity,
  isImageBeautifyIdentity,
  mergeFaceGroupTags,
  resolveReshapeParamsForFace,
  type FaceReshapeProcessParams,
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

describe('face-reshape scopes', () => {
  const sliders = (values: Partial<FaceReshapeProcessParams>) => ({ ...FACE_RESHAPE_DEFAULTS, ...values });
  const plain = { reshapeKernel: 'mlsSimilarity', reshapeGateMode: 'grid' };

  test('a face takes its own sliders, else its group’s, else the global ones, as a whole', () => {
    const params: Partial<ProcessParams> = {
      slimFace: 0.9,
      chin: 0.5,
      perFaceReshape: { 0: sliders({ slimFace: 0.8 }) },
      perGroupReshape: { female: sliders({ slimFace: 0.5 }) },
      faceGroupTags: { 0: 'female', 1: 'female', 2: 'male' },
    };
    const resolved = [0, 1, 2, 3].map((face) => resolveReshapeParamsForFace(params, face));
    expect(resolved.map(({ slimFace, chin }) => [slimFace, chin])).toEqual([
      [0.8, 0],
      [0.5, 0],
      [0.9, 0.5],
      [0.9, 0.5],
    ]);
    expect(faceReshapeOptionsFromParams({ ...params, reshapeTarget: 'female' }, 3)).toEqual({
      ...plain,
      faceIndices: [0, 1],
      paramsByFaceIndex: resolved.slice(0, 3),
    });
  });

  test.each<[string, Partial<ProcessParams>, number | undefined, object]>([
    ['nothing chosen', {}, undefined, plain],
    ['no face chosen', { reshapeTarget: 'face', reshapeFaceIndex: null }, 3, { faceIndices: [-1] }],
    ['a group without faces', { reshapeTarget: 'child' }, 2, { faceIndices: [-1] }],
    [
      'malformed maps',
      { reshapeTarget: 'male', faceGroupTags: { '-1': 'male', 0: 'adult' } as never },
      2,
      { faceIndices: [-1] },
    ],
  ])('options with %s warp no face by accident', (_name, params, faceCount, options) => {
    expect(faceReshapeOptionsFromParams(params, faceCount)).toEqual({ ...plain, ...options });
  });

  test('a reset of sliders leaves no hidden warp in any scope', () => {
    const params: Partial<ProcessParams> = {
      slimFace: 0.9,
      perFaceReshape: { 1: sliders({ slimFace: 1 }), 2: sliders({ slimFace: 1, chin: -0.5 }) },
      perGroupReshape: { male: sliders({ slimJaw: 0.8 }) },
    };
    const cleared = clearFaceReshapeKeysAcrossScopes(params, ['slimFace', 'slimJaw']);
    expect(cleared.perFaceReshape).toEqual({ 2: sliders({ chin: -0.5 }) });
    expect(cleared.perGroupReshape).toBeNull();
    expect(hasFaceReshapeKeysWork(cleared, ['slimFace', 'slimJaw'])).toBe(false);
    expect(hasAnyFaceReshapeWork(cleared)).toBe(true);
    expect(hasAnyFaceReshapeWork(clearFaceReshapeKeysAcrossScopes(cleared, ['chin']))).toBe(false);
  });

  test('automatic tags never replace what is there', () => {
    expect(mergeFaceGroupTags({ 1: 'male' }, { 0: 'female', 1: 'female' })).toEqual({
      0: 'female',
      1: 'male',
    });
  });
});
