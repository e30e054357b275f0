import { availableParallelism } from 'node:os';

/** Each one decodes a whole photo on one processor. */
export const THUMB_MAX_CONCURRENT = Math.min(12, Math.max(2, availableParallelism()));
/** More than a large window shows at once; what is asked beyond them has long been scrolled past. */
export const THUMB_MAX_WAITING = 400;

export class ThumbQueueOverflowError extends Error {
  override name = 'ThumbQueueOverflowError';
}

interface Waiting {
  /** The larger is served first. */
  priority: number;
  start(): void;
  drop(): void;
}

let running = 0;
const waiting: Waiting[] = [];

/** Settles as the work does, or rejects when newer requests have taken its place. */
export function runInThumbQueue<T>(work: () => Promise<T>, priority: number) {
  const entry: Waiting = { priority, start: () => {}, drop: () => {} };
  const result = new Promise<T>((resolve, reject) => {
    entry.start = () => {
      running++;
      work()
        .then(resolve, reject)
        .finally(() => {
          running--;
          takeFirst()?.start();
        });
    };
    entry.drop = () => reject(new ThumbQueueOverflowError('newer thumbnails were asked for'));
  });
  if (running < THUMB_MAX_CONCURRENT) {
    entry.start();
  } else {
    waiting.push(entry);
    if (waiting.length > THUMB_MAX_WAITING) takeLast()?.drop();
  }
  return { result, raise: (newer: number) => (entry.priority = Math.max(entry.priority, newer)) };
}

const takeFirst = () => take((a, b) => a.priority > b.priority);
const takeLast = () => take((a, b) => a.priority < b.priority);

function take(isBefore: (a: Waiting, b: Waiting) => boolean): Waiting | undefined {
  let best = 0;
  for (let i = 1; i < waiting.length; i++) if (isBefore(waiting[i], waiting[best])) best = i;
  return waiting.splice(best, 1)[0];
}
