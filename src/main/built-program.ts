import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolvePackagedMainSibling, unpackedPath } from './packaged-out-path';

const moduleFolder = dirname(fileURLToPath(import.meta.url));

/** A program for a child process or a worker thread. Null when the application runs from its sources. */
export function builtProgram(fileName: string): string | null {
  const path = unpackedPath(resolvePackagedMainSibling(moduleFolder, fileName));
  return existsSync(path) ? path : null;
}
