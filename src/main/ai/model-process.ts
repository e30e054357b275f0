import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { modelTasks } from './model-tasks';

/** One model runs at a time, on several threads; the next task's pictures are on their way meanwhile. */
export const runModelTask = createWorkerProcess(builtProgram('model-worker.js'), modelTasks, { threads: 2 });
