import { beforeEach, expect, test } from 'vitest';
import {
  clearRecentPreviewFrames,
  configureRecentPreviewFrameBudget,
  dropRecentPreviewFramesForPhoto,
  getRecentPreviewFrame,
  MAX_ENTRY_BYTES,
  recentPreviewFrameKey,
  setRecentPreviewFrame,
  type RecentPreviewFrameKeyInput,
} from './recent-preview-frame';

const key = (photoId: string, change: Partial<RecentPreviewFrameKeyInput> = {}) =>
  recentPreviewFrameKey({
    photoId,
    sourcePath: `/photos/${photoId}.jpg`,
    mtimeMs: 1000,
    paramsFingerprint: '{}',
    geometryFingerprint: '{}',
    autoColorApplied: false,
    cropCommitted: false,
    rawSource: 'embedded',
    rawWbMode: 'as_shot',
    lensCorrect: true,
    denoiseMode: 'off',
    ...change,
  });
const frame = (value: number, bytes = 8) => ({
  pixels: new Uint8ClampedArray(bytes).fill(value),
  width: bytes / 4,
  height: 1,
});
const remembered = (...keys: string[]) => keys.map((one) => getRecentPreviewFrame(one) !== null);

beforeEach(() => {
  clearRecentPreviewFrames();
  configureRecentPreviewFrameBudget();
});

test('a frame is found only while nothing that it shows has changed', () => {
  setRecentPreviewFrame(key('a'), frame(11));
  const changes: Partial<RecentPreviewFrameKeyInput>[] = [
    { sourcePath: '/moved/a.jpg' },
    { mtimeMs: 2000 },
    { paramsFingerprint: '{"exposure":1}' },
    { geometryFingerprint: '{"rotation":90}' },
    { autoColorApplied: true },
    { cropCommitted: true },
    { rawSource: 'libraw' },
    { rawWbMode: 'daylight' },
    { lensCorrect: false },
    { denoiseMode: 'auto' },
  ];
  expect(remembered(...changes.map((change) => key('a', change)))).toEqual(changes.map(() => false));
  expect(remembered(key('a'))).toEqual([true]);
});

test('a photo that tells no more than it must has the key of one as it was taken', () => {
  const identity = { photoId: 'a', sourcePath: '/photos/a.jpg', mtimeMs: 1000 };
  const edit = { paramsFingerprint: '{}', geometryFingerprint: '{}' };
  expect(recentPreviewFrameKey({ ...identity, ...edit })).toBe(key('a'));
});

test('what others do to their pixels never reaches the table, and who only reads costs no copy', () => {
  const shown = frame(11);
  setRecentPreviewFrame(key('a'), shown);
  shown.pixels[0] = 99;
  getRecentPreviewFrame(key('a'))!.pixels[0] = 99;
  expect(getRecentPreviewFrame(key('a'))).toEqual(frame(11));
  setRecentPreviewFrame(key('b'), shown, { readOnly: true });
  expect(getRecentPreviewFrame(key('b'), { readOnly: true })!.pixels).toBe(shown.pixels);
});

test('the least recently used frames go first', () => {
  configureRecentPreviewFrameBudget(24);
  for (const photo of ['a', 'b', 'c']) setRecentPreviewFrame(key(photo), frame(1));
  getRecentPreviewFrame(key('a'));
  setRecentPreviewFrame(key('d'), frame(1));
  expect(remembered(key('b'), key('c'), key('a'), key('d'))).toEqual([false, true, true, true]);
  setRecentPreviewFrame(key('d'), frame(2));
  expect(remembered(key('c'), key('a'), key('d'))).toEqual([true, true, true]);
  configureRecentPreviewFrameBudget(8);
  expect(remembered(key('c'), key('a'), key('d'))).toEqual([false, false, true]);
});

test('one frame too large for the table changes nothing', () => {
  setRecentPreviewFrame(key('a'), frame(1));
  setRecentPreviewFrame(key('a'), frame(2, MAX_ENTRY_BYTES + 4));
  expect(getRecentPreviewFrame(key('a'))).toEqual(frame(1));
  setRecentPreviewFrame(key('b'), frame(2, MAX_ENTRY_BYTES));
  expect(remembered(key('b'))).toEqual([true]);
});

test('a photo’s frames go together, and their room with them', () => {
  configureRecentPreviewFrameBudget(24);
  setRecentPreviewFrame(key('a'), frame(1));
  setRecentPreviewFrame(key('a', { autoColorApplied: true }), frame(1));
  setRecentPreviewFrame(key('ab'), frame(1));
  dropRecentPreviewFramesForPhoto('a');
  setRecentPreviewFrame(key('c'), frame(1));
  setRecentPreviewFrame(key('d'), frame(1));
  const left = remembered(key('a'), key('a', { autoColorApplied: true }), key('ab'), key('c'), key('d'));
  expect(left).toEqual([false, false, true, true, true]);
});
