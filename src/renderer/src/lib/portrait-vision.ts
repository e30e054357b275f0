import { handGoesFirst } from './busy-hand';
import type { PortraitTasks } from './portrait-worker';
import { createVisionWorker } from './vision-runtime';

/** The models that know people. */
export const runPortraitVision = createVisionWorker<PortraitTasks>(
  () => new Worker(new URL('./portrait-worker.ts', import.meta.url), { type: 'module' }),
  handGoesFirst,
);
