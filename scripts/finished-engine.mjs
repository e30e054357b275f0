/** The image engine of an installed application, for systems where it can't be compiled. Uses Node alone. */
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

const INSTALLED = {
  win32: join(process.env.LOCALAPPDATA ?? '', 'Programs/pellux-studio/resources'),
  darwin: '/Applications/Orvane Tavio.app/Contents/Resources',
};

/** Apple's clang can, with Homebrew's libraries. What Windows compiles with doesn't know the sources' language. */
export function canCompileEngine() {
  if (process.platform !== 'darwin') return process.platform !== 'win32';
  return spawnSync('pkg-config', ['--exists', 'lensfun', 'libheif', 'libraw_r']).status === 0;
}

/** Answers where it comes from. Null: there is none. */
export function takeFinishedEngine(target) {
  const application = process.env.PELLUX_ENGINE_FROM || INSTALLED[process.platform];
  const engine = existsSync(application) && folderOf('pellux_native.node', application);
  if (!engine) return null;
  rmSync(target, { recursive: true, force: true });
  mkdirSync(target, { recursive: true });
  // Without a filter, Node copies in another way, which ends it on Windows where a folder has a Chinese name.
  cpSync(engine, target, { recursive: true, filter: () => true });
  return application;
}

const folderOf = (name, within) =>
  readdirSync(within, { recursive: true, withFileTypes: true }).find((entry) => entry.name === name)
    ?.parentPath;
