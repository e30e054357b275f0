import * as fs from 'node:fs';
import * as files from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '#shared/error-message';

/** Windows answers these while any other program reads the file, such as a virus scanner or a cloud drive. */
const IN_USE = ['EPERM', 'EACCES', 'EBUSY'];
const PATIENCE_MS = 2000;
const PAUSE_MS = 20;

/** Counts the patience from now on, and tells after each failure whether to try again. */
function patience() {
  const end = performance.now() + PATIENCE_MS;
  return (error: unknown) =>
    process.platform === 'win32' && IN_USE.includes(errorCode(error)!) && performance.now() < end;
}

/** All renames go this way; the linter knows no other. */
export async function rename(from: string, to: string): Promise<void> {
  for (const mayPass = patience(); ; await pause(PAUSE_MS)) {
    try {
      return await files.rename(from, to);
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
  }
}

/** For what must be done before anything else goes on. */
export function renameSync(from: string, to: string): void {
  for (const mayPass = patience(); ; waitHere(PAUSE_MS)) {
    try {
      return fs.renameSync(from, to);
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
  }
}

export const waitHere = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
