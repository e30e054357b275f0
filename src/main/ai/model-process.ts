import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { modelTasks } from './model-tasks';

/** One task at a time: a running model has several threads, and would hold up any other's time limit. */
export const runModelTask = createWorkerProcess(builtProgram('model-worker.js'), modelTasks, {
  threads: 1,
  largePages: true,
});

const { loadModel, runModel, glimpseFaces } = modelTasks;

/** For a quick model that somebody waits for at the screen: it must not queue behind a search for people. */
export const runModelAtOnce = createWorkerProcess(
  builtProgram('model-worker.js'),
  { loadModel, runModel, glimpseFaces },
  { threads: 1, largePages: true, restMs: 60_000 },
);
