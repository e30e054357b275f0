import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import { libraryTasks } from './library-tasks';
import { THUMB_MAX_CONCURRENT } from './thumb-queue';

const SCANS_AT_ONCE = 16;
/** Enough for several drives that don't answer, beside one that does. */
const FILE_THREADS = 64;
const DRIVES_AT_ONCE = 3;

const start = (threads: number, fileThreads?: number) =>
  createWorkerProcess(builtProgram('library-worker.js'), libraryTasks, {
    threads,
    fileThreads,
    background: true,
  });

/** A slow drive holds up neither thumbnails nor the main process. */
export const runScan = start(SCANS_AT_ONCE, FILE_THREADS);
export const runThumbnail = start(DRIVES_AT_ONCE * THUMB_MAX_CONCURRENT);

/** The first import then needn't wait for them to start. */
export function warmUpLibraryProcesses() {
  // A process that can't start now is tried again by the first task.
  runScan('warmUp', []).catch(() => {});
  runThumbnail('warmUp', []).catch(() => {});
}
