/**
 * Sets everything up, then runs a TypeScript program straight from the sources. From the command line:
 * `node scripts/run-source.mjs PATH [ARGUMENT ...]`; a program that throws ends with its text and status 1.
 * It loads all its modules at the start: a later `import()` of sources finds nobody who would compile them.
 */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root, setUp } from './setup.mjs';

export async function runSource(path, ...args) {
  await setUp();
  const { runnerImport } = await import('vite');
  const options = { root, configFile: false, logLevel: 'warn' };
  const { module } = await runnerImport(join(root, path), options);
  await module.run(...args);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await runSource(...process.argv.slice(2)).catch((error) => {
    // What a program says itself needs no stack.
    console.error(error?.constructor === Error ? error.message : error);
    process.exitCode = 1;
  });
}
