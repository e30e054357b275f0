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
