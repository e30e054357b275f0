import { availableParallelism } from 'node:os';
import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { libraryTasks } from './library-tasks';

/** Network drives answer slowly, but many questions at once. */
const SCAN_THREADS = 16;

const start = (threads: number) =>
  createWorkerProcess(builtProgram('library-worker.js'), libraryTasks, { threads, background: true });

/** A slow drive holds up neither thumbnails nor the main process. */
export const runScan = start(SCAN_THREADS);
export const runThumbnail = start(availableParallelism());

/** The first import then needn't wait for them to start. */
export function warmUpLibraryProcesses() {
  // A process that can't start now is tried again by the first task.
  runScan('warmUp', []).catch(() => {});
  runThumbnail('warmUp', []).catch(() => {});
}
