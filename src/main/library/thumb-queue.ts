import { availableParallelism } from 'node:os';

/** Each one decodes a whole photo on one processor. */
export const THUMB_MAX_CONCURRENT = Math.min(12, Math.max(2, availableParallelism()));
/** More than a large window shows at once; what is asked beyond them has long been scrolled past. */
export const THUMB_MAX_WAITING = 400;

/** After so long, a photo's drive doesn't answer: nothing is at work on the processor. */
const SILENT_AFTER_MS = 2000;

export class ThumbQueueOverflowError extends Error {
  override name = 'ThumbQueueOverflowError';
}

interface Waiting {
  /** The larger is served first. */
  priority: number;
  drive: string;
  start(): void;
  drop(): void;
}

let running = 0;
/** Those that wait for their drive keep their places there, but not those of other drives. */
const onDrives = new Map<string, number>();
const waiting: Waiting[] = [];

function count(drive: string, change: number) {
  const now = (onDrives.get(drive) ?? 0) + change;
  if (now > 0) onDrives.set(drive, now);
  else onDrives.delete(drive);
}
const mayStart = ({ drive }: Waiting) => (onDrives.get(drive) ?? 0) < THUMB_MAX_CONCURRENT;

/**
 * Settles as the work does, or rejects when newer requests have taken its place. The work tells when it has read its
 * file: what it still does is the processor's.
 */
export function runInThumbQueue<T>(work: (onRead: () => void) => Promise<T>, priority: number, drive = '') {
  const entry: Waiting = { priority, drive, start: () => {}, drop: () => {} };
  const result = new Promise<T>((resolve, reject) => {
    entry.start = () => {
      running++;
      count(drive, 1);
      let isCounted = true;
      const makeRoom = () => {
        if (isCounted) running--;
        isCounted = false;
        startNext();
      };
      const silence = setTimeout(makeRoom, SILENT_AFTER_MS).unref();
      const onRead = () => {
        clearTimeout(silence);
        // Its drive was only slow, or has woken up.
        if (!isCounted) running++;
        isCounted = true;
      };
      work(onRead)
        .then(resolve, reject)
        .finally(() => {
          clearTimeout(silence);
          count(drive, -1);
          makeRoom();
        });
    };
    entry.drop = () => reject(new ThumbQueueOverflowError('newer thumbnails were asked for'));
  });
  waiting.push(entry);
  startNext();
  if (waiting.length > THUMB_MAX_WAITING) take(waiting, (a, b) => a.priority < b.priority)?.drop();
  return { result, raise: (newer: number) => (entry.priority = Math.max(entry.priority, newer)) };
}

function startNext() {
  while (running < THUMB_MAX_CONCURRENT) {
    const next = take(waiting.filter(mayStart), (a, b) => a.priority > b.priority);
    if (!next) return;
    next.start();
  }
}

function take(from: readonly Waiting[], isBefore: (a: Waiting, b: Waiting) => boolean): Waiting | undefined {
  const best = from.reduce<Waiting | undefined>(
    (found, entry) => (found && !isBefore(entry, found) ? found : entry),
    undefined,
  );
  if (best) waiting.splice(waiting.indexOf(best), 1);
  return best;
}
