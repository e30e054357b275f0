import { copyFileSync, cpSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { run, step } from '../../setup.mjs';
import { linkTree } from '../linux/parts';
import { LENSES } from '../linux/engine-libraries';
import { desktopProgram, ENGINE_TOOLS, windowsEngine } from './engine';

const CACHE = '.cache/windows';
const TREE = join(CACHE, 'tree');

/**
 * The checkout as it would be on Windows: with npm packages and an image engine for that system, which Linux can build
 * but not run. What is built stays, below `.cache`.
 */
export const windowsTree = { tools: ENGINE_TOOLS, make };

/** Answers the folder. */
function make(): string {
  const manifests = ['package.json', 'package-lock.json', '.npmrc'];
  step("Windows' npm packages", `${CACHE}/.packages-made-from`, manifests, () => {
    mkdirSync(TREE, { recursive: true });
    for (const name of manifests) copyFileSync(name, join(TREE, name));
    const target = ['--os=win32', '--cpu=x64', '--ignore-scripts', '--omit=dev'];
    run('npm', ['ci', '--prefix', TREE, ...target, '--loglevel=error'], { quiet: true });
  });
  const engine = windowsEngine(CACHE);

  for (const name of ['out', 'resources', 'native'])
    rmSync(join(TREE, name), { recursive: true, force: true });
  for (const name of ['out', 'resources']) linkTree(name, join(TREE, name));
  const built = join(TREE, 'native/build/Release');
  mkdirSync(built, { recursive: true });
  for (const name of readdirSync('native').filter((name) => name.endsWith('.js')))
    copyFileSync(join('native', name), join(TREE, 'native', name));
  for (const name of readdirSync(engine).filter((name) => /\.(node|dll)$/.test(name)))
    copyFileSync(join(engine, name), join(built, name));
  copyFileSync(desktopProgram(CACHE), join(built, 'desktop.exe'));
  cpSync(LENSES, join(built, 'lensfun'), { recursive: true });
  return TREE;
}
