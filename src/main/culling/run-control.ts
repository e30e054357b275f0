import type { CullingProgress, CullingRunRequest } from '#shared/culling-types';

export type CullingRun = ReturnType<typeof createRun>;

/** How far a run is, and whether it may go on. */
export function createRun({ runId, photos }: CullingRunRequest, push: (progress: CullingProgress) => void) {
  const ending = new AbortController();
  const signal: AbortSignal = ending.signal;
  const total = photos.length;
  let done = 0;
  let paused = false;
  let atWork = 0;
  let wake: (() => void)[] = [];
  const progress = (state: CullingProgress['state'], phase: string, message: string) =>
    push({ runId, state, done, total, phase, message });
  const goOn = () => {
    paused = false;
    wake.forEach((resolve) => resolve());
    wake = [];
  };

  return {
    runId,
    signal,
    pause: () => void (paused = true),
    resume() {
      if (paused) progress('running', 'metrics', '正在分析');
      goOn();
    },
    cancel() {
      ending.abort();
      goOn();
    },
    tell: (phase: string, message: string) => progress('running', phase, message),
    complete: (message: string) => progress('completed', 'done', message),

    /** Does the work on each photo, on several at once. A pause lets those begun end. */
    async forEach(lanes: number, work: (index: number, lane: number) => Promise<void>) {
      let next = 0;
      const go = async (lane: number) => {
        while (next < total) {
          if (paused) {
            if (atWork === 0) progress('paused', 'metrics', '已暂停');
            await new Promise<void>((resolve) => wake.push(resolve));
            continue;
          }
          signal.throwIfAborted();
          atWork++;
          try {
            await work(next++, lane);
            signal.throwIfAborted();
            done++;
            progress('running', 'metrics', paused ? '正在暂停' : '正在分析');
          } finally {
            atWork--;
          }
        }
      };
      await Promise.all(Array.from({ length: Math.min(lanes, total) }, (_, lane) => go(lane)));
      signal.throwIfAborted();
    },
  };
}
