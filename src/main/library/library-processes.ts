import { existsSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolvePackagedMainSibling, unpackedPath } from '../packaged-out-path';
import { libraryTasks, type LibraryTasks } from './library-tasks';
import { createWorkerProcess, type RunTask } from './worker-process';

/** Network drives answer slowly, but many questions at once. */
const SCAN_THREADS = 16;

const moduleFolder = dirname(fileURLToPath(import.meta.url));
const program = unpackedPath(resolvePackagedMainSibling(moduleFolder, 'library-worker.js'));

const runHere: RunTask<LibraryTasks> = (task, ...args) =>
  (libraryTasks[task] as (...args: unknown[]) => never)(...args);

/** The built program lies beside the built main module alone. */
const start = (threads: number) =>
  existsSync(program) ? createWorkerProcess<LibraryTasks>(program, threads) : runHere;

/** A slow drive holds up neither thumbnails nor the main process. */
export const runScan = start(SCAN_THREADS);
export const runThumbnail = start(availableParallelism());

/** The first import then needn't wait for them to start. */
export function warmUpLibraryProcesses() {
  void runScan('warmUp');
  void runThumbnail('warmUp');
}
