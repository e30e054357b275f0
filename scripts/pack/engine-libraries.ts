import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isOfSystem } from './native-file';

/**
 * Copies the libraries that the image engine needs beside it. Each file finds the others by its own place, since a
 * search path in the environment would reach the browser too.
 */
export function addEngineLibraries(folder: string) {
  const engines = readdirSync(folder).filter((name) => name.endsWith('.node'));
  const libraries = new Map(engines.flatMap((engine) => librariesOf(join(folder, engine))));
  for (const [name, file] of libraries) {
    const copy = join(folder, name);
    if (!existsSync(copy)) copyFileSync(file, copy);
    chmodSync(copy, 0o755);
  }
  for (const name of [...engines, ...libraries.keys()])
    execFileSync('patchelf', ['--set-rpath', '$ORIGIN', join(folder, name)]);
}

/** All that it loads on this machine, with what these load in turn. */
function librariesOf(file: string): [name: string, file: string][] {
  const found = execFileSync('ldd', [file], { encoding: 'utf8' }).matchAll(/^\s*(\S+) => (\/\S+)/gm);
  return [...found]
    .map(([, name, path]): [string, string] => [name, path])
    .filter(([name]) => !isOfSystem(name));
}
