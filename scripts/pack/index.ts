import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { readManifest } from '../models/manifest.mjs';
import { needSystemPackages, packagesToAskFor } from '../setup.mjs';
import {
  assertNodeLoadsModules,
  assertRunsOnMac,
  assertPackagedSkyRuntime,
  assertReady,
  assertSelfContained,
  SKY_MODEL,
} from './checks';
import { packageFiles } from './contents';
import { addFeedRelease } from './feed';
import type { Toolchain } from './cross/engine';
import { crossTree } from './cross/tree';
import type { PackageKind } from './kind';
import { appImage } from './linux/appimage';
import { deb } from './linux/deb';
import { ENGINE_TOOLS, packagedEngine } from './linux/engine';
import { snap } from './linux/snap';
import { macPackTargets, unpackBundle } from './macos/disk-image';
import { clang } from './macos/toolchain';
import { preparePortableNode } from './prepare-portable-node';
import { stage } from './stage';
import { contentTarget, packTargets, type Platform, type Target } from './target';
import { nsis } from './windows/installer';
import { mingw } from './windows/toolchain';

const KINDS: Record<Platform, PackageKind[]> = {
  linux: [appImage, snap, deb],
  win32: [nsis],
  darwin: macPackTargets(),
};

/** For the other systems that this one can build for. */
const TOOLCHAINS: Partial<Record<Platform, Toolchain>> =
  process.platform === 'linux' ? { win32: mingw, darwin: clang } : {};

const kindNames = () => Object.values(KINDS).flatMap((kinds) => kinds.map(({ name }) => name));

const isArchive = (word: string) => word.endsWith('.zip');

const log = (text: string) => console.log(`[pack] ${text}`);

export const usage = {
  text: `Usage: npm run pack [-- --win | --mac | --linux] [--x64 | --arm64] [--dir] [KIND ...] [ARCHIVE.zip]
Makes the packages that users install, into dist. --dir leaves it at the folder that they are made of.
An archive for macOS, made on Linux, is signed by a Mac and laid into a disk image.
Kinds: ${kindNames().join(', ')}`,
  takes: (word: string) =>
    isArchive(word) ||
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
  const folder = join('dist', `${platform}-${arch}`);
  const appRoot = join(folder, 'application');
  const archive = words.find(isArchive);
  if (archive) unpackBundle(archive, appRoot);
  else await layOut(appRoot, content, kinds);
  assertSelfContained(appRoot, content);
  assertRunsOnMac(appRoot, content);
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

async function layOut(appRoot: string, target: Target, kinds: PackageKind[]) {
  const { platform } = target;
  const toolchain = platform === process.platform ? undefined : TOOLCHAINS[platform];
  const ownFiles = toolchain ? [] : await packageFiles(target);
  const engineTools = toolchain?.tools ?? (platform === 'linux' ? ENGINE_TOOLS : []);
  const tools = [...kinds.flatMap((kind) => kind.tools), ...engineTools];
  const packages = tools.map(([name, file]): [string, () => boolean] => [name, () => existsSync(file)]);
  await assertReady(ownFiles, target, readManifest(), packagesToAskFor(packages));
  await needSystemPackages(packages);
  const from = resolve(toolchain ? crossTree(target, toolchain) : '.');
  const files = toolchain ? await packageFiles(target, from) : ownFiles;

  if (process.env.PELLUX_SKIP_PORTABLE_NODE !== '1') {
    const { version, binary } = await preparePortableNode(target);
    log(`portable Node ${version} -> ${binary}`);
  }
  stage(files, target, appRoot, { engine: platform === 'linux' ? packagedEngine() : undefined, from });
}
