/** Sets everything up, then runs a TypeScript program straight from the sources. */
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

export async function runSource(path, ...args) {
  await setUp();
  const { runnerImport } = await import('vite');
  const options = { root, configFile: false, logLevel: 'warn' };
  const { module } = await runnerImport(join(root, path), options);
  await module.run(...args);
}
