/** Runs a TypeScript program straight from the sources of the main process, with the workers of the last build. */
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

export async function runSource(path, ...args) {
  setUp();
  process.env.PELLUX_RGBA_WORKER ??= '1';
  process.env.PELLUX_RGBA_WORKER_PATH ??= join(root, 'out/main/quantize-rgba-worker.js');
  const { runnerImport } = await import('vite');
  const options = { root, configFile: false, logLevel: 'warn' };
  const { module } = await runnerImport(join(root, path), options);
  await module.run(...args);
}
