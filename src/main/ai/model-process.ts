import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { modelTasks } from './model-tasks';

/** One task at a time: a running model has several threads, and would hold up any other's time limit. */
export const runModelTask = createWorkerProcess(builtProgram('model-worker.js'), modelTasks, { threads: 1 });
