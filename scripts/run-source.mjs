/**
 * Sets everything up, then runs a TypeScript program straight from the sources. From the command line:
 * `node scripts/run-source.mjs PATH [ARGUMENT ...]`; a program that throws ends with its text and status 1.
 * It loads all its modules at the start: a later `import()` of sources finds nobody who would compile them.
 *
 * A program may export `usage`: its text, for `--help` and whoever asks for something else, and `takes`, which tells
 * whether it knows an argument (at that place). Without `takes` it knows none.
 */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root, setUp } from './setup.mjs';

export async function runSource(path, ...args) {
  await setUp();
  const { runnerImport } = await import('vite');
  const options = { root, configFile: false, logLevel: 'warn' };
  const { module } = await runnerImport(join(root, path), options);
  if (module.usage && !isUnderstood(module.usage, Array.isArray(args[0]) ? args[0] : args)) return;
  await module.run(...args);
}

/** `--help` is answered, and what isn't known refused: it would pass for done. */
function isUnderstood({ text, takes = () => false }, args) {
  const unknown = args.find((arg, place) => !takes(arg, place));
  if (unknown === undefined) return true;
  if (['--help', '-h'].includes(unknown)) console.log(text);
  else {
    console.error(`Unknown: ${unknown}\n\n${text}`);
    process.exitCode = 1;
  }
  return false;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await runSource(...process.argv.slice(2)).catch((error) => {
    // What a program says itself needs no stack.
    console.error(error?.constructor === Error ? error.message : error);
    process.exitCode = 1;
  });
}
