import { availableParallelism } from 'node:os';
import { builtProgram } from '../built-program';
import { libraryTasks, type LibraryTasks } from './library-tasks';
import { createWorkerProcess, type RunTask } from './worker-process';

/** Network drives answer slowly, but many questions at once. */
const SCAN_THREADS = 16;

const program = builtProgram('library-worker.js');

const runHere: RunTask<LibraryTasks> = (task, ...args) =>
  (libraryTasks[task] as (...args: unknown[]) => never)(...args);

const start = (threads: number) => (program ? createWorkerProcess<LibraryTasks>(program, threads) : runHere);

/** A slow drive holds up neither thumbnails nor the main process. */
export const runScan = start(SCAN_THREADS);
export const runThumbnail = start(availableParallelism());

/** The first import then needn't wait for them to start. */
export function warmUpLibraryProcesses() {
  // A process that can't start now is tried again by the first task.
  runScan('warmUp').catch(() => {});
  runThumbnail('warmUp').catch(() => {});
}
