import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { readManifest } from '../models/manifest.mjs';
import { needSystemPackages, packagesToAskFor, run as runProgram } from '../setup.mjs';
import {
  assertNodeLoadsModules,
  assertPackagedSkyRuntime,
  assertReady,
  assertSelfContained,
  SKY_MODEL,
} from './checks';
import { packageFiles } from './contents';
import { addFeedRelease } from './feed';
import type { PackageKind } from './kind';
import { appImage } from './linux/appimage';
import { deb } from './linux/deb';
import { ENGINE_TOOLS, packagedEngine } from './linux/engine';
import { snap } from './linux/snap';
import { macPackTargets } from './macos/disk-image';
import { preparePortableNode } from './prepare-portable-node';
import { stage } from './stage';
import { contentTarget, packTargets, type Platform, type Target } from './target';
import { nsis } from './windows/installer';
import { windowsTree } from './windows/tree';

const KINDS: Record<Platform, PackageKind[]> = {
  linux: [appImage, snap, deb],
  win32: [nsis],
  darwin: macPackTargets(),
};

/** The application for systems that this one can build for. */
const TREES: Partial<Record<Platform, { tools: PackageKind['tools']; make: () => string }>> =
  process.platform === 'linux' ? { win32: windowsTree } : {};

const kindNames = () => Object.values(KINDS).flatMap((kinds) => kinds.map(({ name }) => name));

const log = (text: string) => console.log(`[pack] ${text}`);

export const usage = {
  text: `Usage: npm run pack [-- --win | --mac | --linux] [--x64 | --arm64] [--dir] [KIND ...]
Makes the packages that users install, into dist. --dir leaves it at the folder that they are made of.
Kinds: ${kindNames().join(', ')}`,
  takes: (word: string) =>
    ['--win', '--mac', '--linux', '--x64', '--arm64', '--dir', ...kindNames()].includes(word.split(':')[0]),
};

/**
 * Makes the packages that the command line asks for: `[--win|--mac|--linux] [--x64|--arm64] [KIND ...]`, all kinds
 * without a word; `--dir` leaves it at the folder that they are made of.
 */
export async function run(...words: string[]) {
  for (const target of packTargets(words.join(' '))) await pack(target, words);
}

async function pack(target: Target, words: string[]) {
  const { platform, arch } = target;
  const named = KINDS[platform].filter(({ name }) => words.some((word) => word.split(':')[0] === name));
  const kinds = words.includes('--dir') ? [] : named.length > 0 ? named : KINDS[platform];
  const content = contentTarget(target);
  const tree = platform === process.platform ? undefined : TREES[platform];
  const ownFiles = tree ? [] : await packageFiles(content);
  const engineTools = tree?.tools ?? (platform === 'linux' ? ENGINE_TOOLS : []);
  const tools = [...kinds.flatMap((kind) => kind.tools), ...engineTools];
  const packages = tools.map(([name, file]): [string, () => boolean] => [name, () => existsSync(file)]);
  await assertReady(ownFiles, content, readManifest(), packagesToAskFor(packages));
  await needSystemPackages(packages);
  const from = resolve(tree?.make() ?? '.');
  const files = tree ? await packageFiles(content, from) : ownFiles;

  if (process.env.PELLUX_SKIP_PORTABLE_NODE !== '1') {
    const { version, binary } = await preparePortableNode(content);
    log(`portable Node ${version} -> ${binary}`);
  }
  // They name the Node and the system's libraries, which may have come only now.
  runProgram(process.execPath, ['scripts/third-party-notices.mjs']);
  const folder = join('dist', `${platform}-${arch}`);
  const appRoot = join(folder, 'application');
  stage(files, content, appRoot, { engine: platform === 'linux' ? packagedEngine() : undefined, from });
  assertSelfContained(appRoot, content);
  assertNodeLoadsModules(appRoot, content);
  assertPackagedSkyRuntime(appRoot, platform, { requireModel: existsSync(SKY_MODEL) });
  log(`${appRoot} is ready`);

  for (const { name, make, updatesItself } of kinds) {
    const scratch = join(folder, name);
    // An earlier pack may have broken off.
    rmSync(scratch, { recursive: true, force: true });
    mkdirSync(scratch);
    const made = make(appRoot, target, scratch);
    // Only a whole one gets the name by which it is uploaded.
    const file = join('dist', basename(made));
    renameSync(made, file);
    if (updatesItself) addFeedRelease(file, target);
    log(file);
    rmSync(scratch, { recursive: true });
  }
}
