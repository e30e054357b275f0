import { expect, test } from 'vitest';
import {
  DEFAULT_CULLING_CONFIG,
  type CullingConfig,
  type CullingGroup,
  type FaceAnalysis,
} from '#shared/culling-types';
import { buildDecisions, type CullingRankInput } from './ranking';

const face = (minEyeOpenness: number, faceSharpness = 45): FaceAnalysis => ({
  faceCount: 1,
  minEyeOpenness,
  faceSharpness,
  closedEyes: false,
  faceBlurry: false,
  smileExempt: false,
  confidence: 1,
  eyeBackend: 'mediapipe',
});

type Changes = Partial<CullingRankInput> & { blur?: number; brightness?: number; noise?: number };
const photo = (photoId: string, { blur = 60, brightness, noise, ...rest }: Changes = {}) => ({
  photoId,
  metrics: {
    underexposure: 0.02,
    overexposure: 0.02,
    blur,
    brightness,
    noise,
    dynamicRange: 0.7,
    dHash: 0n,
    width: 2000,
    height: 1333,
  },
  gates: { underexposed: false, overexposed: false, blurry: false },
  ...rest,
});
const blurry = { gates: { underexposed: false, overexposed: false, blurry: true }, blur: 8 };

const burst = (...photoIds: string[]): CullingGroup => ({
  groupId: photoIds.join(),
  photoIds,
  representativeId: photoIds[0],
  rankedPhotoIds: photoIds,
});

function decide(
  photos: CullingRankInput[],
  groups: CullingGroup[] = [],
  config: Partial<CullingConfig> = {},
) {
  const { decisions, buckets } = buildDecisions(photos, groups, { ...DEFAULT_CULLING_CONFIG, ...config });
  const ranks = Object.fromEntries(decisions.map(({ photoId, groupRank }) => [photoId, groupRank]));
  return { decisions, buckets, ranks, picks: buckets.aiPick.join(' ') };
}

test('in a burst, open eyes and sharpness outweigh every aesthetic score', () => {
  const score = (value: number) => ({ score: value, composition: 0, subject: 0, tone: 0, backend: 'rules' });
  const { ranks, buckets, decisions } = decide(
    [
      photo('blink', { face: face(0.2), aesthetic: score(100), faceClosedEyes: true }),
      photo('soft', { face: face(0.8, 25), blur: 35, aesthetic: score(100) }),
      photo('best', { face: face(0.8), aesthetic: score(20) }),
    ],
    [burst('blink', 'soft', 'best')],
  );
  expect(ranks).toEqual({ best: 1, soft: 2, blink: 3 });
  expect(buckets).toMatchObject({ aiPick: ['best'], closedEyes: ['blink'], duplicate: ['blink', 'soft'] });
  expect(decisions[1].reasons).toEqual([{ code: 'duplicate', label: '不如优选清晰' }]);
});

test('where nobody has open eyes, the clearest frame is on top', () => {
  const shut = { faceClosedEyes: true };
  const { ranks } = decide(
    [
      photo('soft', { face: face(0.24, 36), blur: 50, ...shut }),
      photo('clear', { face: face(0.2), ...shut }),
      photo('dark', { face: face(0.2), brightness: 0.1, ...shut }),
      photo('noisy', { face: face(0.2), noise: 0.02, ...shut }),
    ],
    [burst('soft', 'clear', 'dark', 'noisy')],
  );
  expect(ranks).toEqual({ clear: 1, soft: 2, noisy: 3, dark: 4 });
});

test('a face that one of many frames seems to show puts it on no top', () => {
  const frames = [photo('a'), photo('b'), photo('c'), photo('dog', { face: face(0.9, 12), blur: 16 })];
  expect(decide(frames, [burst('a', 'b', 'c', 'dog')]).ranks.dog).toBe(4);
});

test('a boost decides between photos that are alike', () => {
  expect(decide([photo('a'), photo('b')], [], { maxPicks: 1, preferenceBoosts: { b: 5 } }).picks).toBe('b');
});

test('each burst keeps its best frame, unless the photographer has set a limit', () => {
  const names = [...'abcdef'];
  const photos = names.map((name, index) => photo(name, { blur: 60 - index }));
  const groups = [burst('a', 'b'), burst('c', 'd'), burst('e', 'f')];
  expect(decide(photos, groups).picks).toBe('a c e');
  expect(decide(photos, groups, { maxPicks: 2 }).picks).toBe('a c');
  expect(decide(photos, groups, { maxPicks: 6, groupTopK: 1 }).picks).toBe('a c e');
});

test('the number of picks is not one more through an inexact product', () => {
  const photos = Array.from({ length: 25 }, (_, index) => photo(String(index)));
  expect(decide(photos, [], { scene: 'children' }).buckets.aiPick).toHaveLength(7);
});

test('a photo with a defect is a pick only where its whole burst has one, one that was not read never', () => {
  const { picks, buckets } = decide(
    [
      photo('a', blurry),
      photo('b', { ...blurry, blur: 10 }),
      photo('c', blurry),
      photo('d', { unread: true, blur: 50 }),
    ],
    [burst('a', 'b')],
    { maxPicks: 4 },
  );
  expect(picks).toBe('b');
  expect(Object.values(buckets).flat()).not.toContain('d');
});
