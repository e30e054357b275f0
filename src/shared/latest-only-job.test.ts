import { expect, test, vi } from 'vitest';
import { isStaleJobError, LatestOnlyJobQueue, StaleJobError } from './latest-only-job';
import { remainingStableWindowMs, waitIfCurrent } from './photo-switch-stable';

/** A queue whose jobs end when the test says so. */
function slowQueue() {
  const cancel = vi.fn();
  const queue = new LatestOnlyJobQueue<string, string>(undefined, cancel);
  const started: string[] = [];
  const finish: Record<string, () => void> = {};
  const enqueue = (name: string) =>
    queue
      .enqueue(name, async (request, stillCurrent) => {
        started.push(request);
        await new Promise<void>((resolve) => (finish[request] = resolve));
        if (!stillCurrent()) throw new StaleJobError();
        return request;
      })
      .catch((error: unknown) => (isStaleJobError(error) ? 'stale' : error));
  return { queue, started, finish, cancel, enqueue };
}

test('of a burst, the first and the last run and only the last counts', async () => {
  const { queue, started, finish, cancel, enqueue } = slowQueue();
  const first = enqueue('1');
  expect(cancel).not.toHaveBeenCalled();
  const others = Array.from({ length: 18 }, (_, n) => enqueue(`${n + 2}`));
  const last = enqueue('20');
  expect(cancel).toHaveBeenCalled();
  expect(queue.pendingCount).toBe(1);
  expect(await Promise.all(others)).toEqual(others.map(() => 'stale'));
  finish['1']();
  expect(await first).toBe('stale');
  await vi.waitFor(() => finish['20']());
  expect(await last).toBe('20');
  expect(started).toEqual(['1', '20']);
  expect([queue.inFlight, queue.pendingCount]).toEqual([false, 0]);
});

test('after a reset the next job still waits for the running one', async () => {
  const { queue, started, finish, cancel, enqueue } = slowQueue();
  const running = enqueue('a');
  const waiting = enqueue('b');
  cancel.mockClear();
  queue.reset();
  expect(cancel).toHaveBeenCalledOnce();
  expect(await waiting).toBe('stale');
  const next = enqueue('c');
  expect([started, queue.pendingCount]).toEqual([['a'], 1]);
  finish.a();
  expect(await running).toBe('stale');
  await vi.waitFor(() => finish.c());
  expect(await next).toBe('c');
});

test('a job that throws at once frees its place', async () => {
  const queue = new LatestOnlyJobQueue<null, string>();
  const broken = queue.enqueue(null, () => {
    throw new Error('no such file');
  });
  await expect(broken).rejects.toThrow('no such file');
  expect(await queue.enqueue(null, async () => 'fine')).toBe('fine');
});

test('staleness is recognised by its text alone', () => {
  const acrossTheBridge = new Error("Error invoking remote method 'editor:openPreview': STALE_OPEN_REQUEST");
  expect(
    [acrossTheBridge, 'STALE_OPEN_REQUEST', new StaleJobError('other'), null].map(isStaleJobError),
  ).toEqual([true, true, true, false]);
});

test('a wait ends as soon as it is pointless, whatever the clock on the wall does', async () => {
  vi.useFakeTimers();
  try {
    let current = true;
    const results: Record<string, boolean> = {};
    void waitIfCurrent(300, () => current).then((held) => (results.overtaken = held));
    void waitIfCurrent(300, () => true).then((held) => (results.held = held));
    await vi.advanceTimersByTimeAsync(100);
    vi.setSystemTime(Date.now() + 3_600_000);
    await vi.advanceTimersByTimeAsync(150);
    expect(results).toEqual({});
    current = false;
    await vi.advanceTimersByTimeAsync(25);
    expect(results).toEqual({ overtaken: false });
    await vi.advanceTimersByTimeAsync(25);
    expect(results).toEqual({ overtaken: false, held: true });
  } finally {
    vi.useRealTimers();
  }
  expect([
    remainingStableWindowMs(1000, 800),
    remainingStableWindowMs(1000, 600),
    await waitIfCurrent(0, () => false),
  ]).toEqual([100, 0, false]);
});
