import { availableParallelism } from 'node:os';
import { clamp } from '#shared/clamp';
import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { cullingTasks } from './culling-tasks';

/** A model holds up its process's event loop: several processes look for faces at once, while others decode. */
const PROCESSES = clamp(Math.floor(availableParallelism() / 2), 1, 4);
export const PHOTOS_EACH = 2;
export const cullingProcesses = Array.from({ length: PROCESSES }, () =>
  createWorkerProcess(builtProgram('culling-worker.js'), cullingTasks, {
    threads: PHOTOS_EACH,
    background: true,
    restMs: 60_000,
  }),
);
