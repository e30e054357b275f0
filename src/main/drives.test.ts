import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createDriveTurns } from './drives';
import { runInThumbQueue, THUMB_MAX_CONCURRENT } from './library/thumb-queue';

const silence = () => new Promise<never>(() => {});

test('a drive that does not answer takes no more than its share of the questions', async () => {
  const ask = createDriveTurns(4);
  const asked = vi.fn(silence);
  for (let i = 0; i < 40; i++) void ask(join(tmpdir(), 'away', `${i}.jpg`), asked);
  expect(await ask(join(tmpdir(), 'here', 'a.jpg'), async () => 'there')).toBe('there');
  expect(asked).toHaveBeenCalledTimes(4);
});

test('thumbnails of a drive that has fallen silent give way to those of others', async () => {
  vi.useFakeTimers();
  const read = vi.fn(silence);
  for (let i = 0; i < 40; i++) void runInThumbQueue(read, i, 'away');
  const { result } = runInThumbQueue(async () => 'picture', 0, 'here');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await result).toBe('picture');
  expect(read).toHaveBeenCalledTimes(THUMB_MAX_CONCURRENT);
  vi.useRealTimers();
});

test.each([
  ['at once', 0, 1],
  ['late', 5000, 3],
])('thumbnails whose drives answer %s hold their places until they are drawn', async (_, readMs, shares) => {
  vi.useFakeTimers();
  const work = vi.fn(async (onRead: () => void) => {
    setTimeout(onRead, readMs);
    await new Promise((resolve) => setTimeout(resolve, 60_000));
  });
  for (let i = 0; i < 5 * THUMB_MAX_CONCURRENT; i++) void runInThumbQueue(work, i, `${i % 5}`);
  await vi.advanceTimersByTimeAsync(50_000);
  expect(work).toHaveBeenCalledTimes(shares * THUMB_MAX_CONCURRENT);
  await vi.runAllTimersAsync();
  vi.useRealTimers();
});
