import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { faultOf, isAmiss, type ModelFile } from '../models/manifest.mjs';
import { applicationFolder, packagedPrograms } from './layout';
import { macFaults } from './macos/linkage';
import { absentLibrariesOf, isOfSystem, linkageOf, linksOwnLibraries, nativeTarget } from './native-file';
import type { Target } from './target';

/** The engine's own libraries. Another one may be under a licence that the application can't follow. */
const KNOWN = /^lib(raw_r|lensfun|glib-2\.0|pcre2-8|heif|de265|lcms2|jpeg|gomp|z)\.so/;

const listOf = (items: string[]) => items.map((item) => `  - ${item}`).join('\n');

const foreignAmong = (files: string[], { platform, arch }: Target) =>
  files.flatMap((path) => {
    const built = nativeTarget(path);
    const fits = !built || (built.platform === platform && built.arch === arch);
    return fits ? [] : [`${path} (${built.platform}-${built.arch})`];
  });

/** Before anything is written. All that is missing is told at once, the system's packages too. */
export async function assertReady(
  files: string[],
  target: Target,
  models: ModelFile[],
  systemPackages: string[] = [],
) {
  const told = await Promise.all(
    models.map(async (model) => {
      const fault = await faultOf(model);
      return isAmiss(model, fault) ? [`${model.path} (${fault})`] : [];
    }),
  );
  const lists = [
    { title: `Not built for ${target.platform}-${target.arch}`, items: foreignAmong(files, target) },
    { title: 'Required models missing or invalid', items: told.flat() },
    { title: 'System packages missing (apt-get install)', items: systemPackages },
  ].filter(({ items }) => items.length > 0);
  if (lists.length > 0)
    throw new Error(lists.map(({ title, items }) => `${title}:\n${listOf(items)}`).join('\n'));
}

const nativeFiles = (appRoot: string) =>
  readdirSync(appRoot, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter(nativeTarget);

/** Whether a staged package will load on any machine of its kind. */
export function assertSelfContained(appRoot: string, target: Target) {
  const files = nativeFiles(appRoot);
  const foreign = foreignAmong(files, target);
  if (foreign.length > 0)
    throw new Error(`Not built for ${target.platform}-${target.arch}:\n${listOf(foreign)}`);
  const absent = Object.entries(MODULES).filter(([, module]) => !files.some((file) => module.test(file)));
  if (absent.length > 0)
    throw new Error(`The package lacks compiled modules:\n${listOf(absent.map(([name]) => name))}`);
  if (target.platform === 'win32') {
    const faults = files.flatMap((file) => absentLibrariesOf(file).map((name) => `${file} needs ${name}`));
    if (faults.length > 0) throw new Error(`Libraries missing beside their modules:\n${listOf(faults)}`);
  }
  if (target.platform !== 'linux') {
    const bound = files.filter((file) => linksOwnLibraries(file, target.platform));
    if (bound.length > 0) throw new Error(`Linked with libraries of this machine:\n${listOf(bound)}`);
    return;
  }
  const engine = join(applicationFolder(appRoot, target.platform), 'native/build/Release');
  const unknown = files.filter(
    (file) => dirname(file) === engine && !/\.node$/.test(file) && !KNOWN.test(basename(file)),
  );
  if (unknown.length > 0) throw new Error(`Libraries that the notices don't name:\n${listOf(unknown)}`);
  const brought = new Set(files.map((file) => basename(file)));
  const faults = files.flatMap((file) => {
    const { needed, tooNew } = linkageOf(file);
    const absent = needed.filter((name) => !isOfSystem(name) && !brought.has(name));
    return [...absent, ...tooNew].map((name) => `${file} needs ${name}`);
  });
  if (faults.length > 0)
    throw new Error(`The package would not run on every supported system:\n${listOf(faults)}`);
}

/** What no other system would show. */
export function assertRunsOnMac(appRoot: string, { platform, arch }: Target) {
  if (platform !== 'darwin') return;
  const faults = macFaults(nativeFiles(appRoot), arch, packagedPrograms(appRoot, platform).node);
  if (faults.length > 0) throw new Error(`The package would not run on a Mac:\n${listOf(faults)}`);
}

/** A package's compiled part comes by a name that depends on the system, and is easily left behind. */
const MODULES = {
  'image engine': /pellux_native\.node$/,
  database: /sqlite[^/\\]*\.node$/,
  'image codec': /sharp[^/\\]*\.node$/,
  'AI runtime': /onnxruntime_binding\.node$/,
  'key chain': /keyring[^/\\]*\.node$/,
};

export const LOAD_ALL = `await import('#pellux-native'); await import('@photostructure/sqlite');
await import('sharp'); await import('onnxruntime-node'); await import('@napi-rs/keyring');`;

/** Each was compiled by somebody else, for systems that may be newer. */
export function assertNodeLoadsModules(appRoot: string, { platform, arch }: Target) {
  if (platform !== process.platform || arch !== process.arch) return;
  const { node } = packagedPrograms(appRoot, platform);
  const options = { cwd: applicationFolder(appRoot, platform), encoding: 'utf8' } as const;
  const { status, stderr } = spawnSync(resolve(node), ['--input-type=module', '-e', LOAD_ALL], options);
  if (status !== 0) throw new Error(`The packaged Node can't load the application's modules:\n${stderr}`);
}

/** Below the application's folder, as below the checkout. */
export const SKY_MODEL = 'resources/sky-matting/sky_matting_safe.onnx';

interface SkyOptions {
  requireNode?: boolean;
  requireModel?: boolean;
}

/**
 * The sky's model runs in a process of its own, whose parts nothing else would miss. A package of whoever has no such
 * model need not have it.
 */
export function assertPackagedSkyRuntime(
  appRoot: string,
  platform: string,
  { requireNode = true, requireModel = true }: SkyOptions = {},
) {
  const application = applicationFolder(appRoot, platform);
  const missing = [
    ...(requireNode ? [packagedPrograms(appRoot, platform).node] : []),
    join(application, 'out/main/sky-matting-worker.js'),
    ...(requireModel ? [join(application, SKY_MODEL)] : []),
  ].filter((path) => !existsSync(path));
  if (missing.length > 0)
    throw new Error(
      ['packaged sky-matting runtime incomplete:', ...missing.map((path) => `  missing ${path}`)].join('\n'),
    );
}
