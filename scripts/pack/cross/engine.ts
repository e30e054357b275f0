import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, step } from '../../setup.mjs';
import { fetchSources, NEWER_RELEASE, ownRelease } from '../debian-source';
import type { PackageKind } from '../kind';
import { HEIF_PARTS, LIBRARY_TOOLS } from '../linux/engine';
import { plainPath } from '../plain-path';
import type { Target } from '../target';

/** What builds the image engine for another system. */
export interface Toolchain {
  /** Debian packages with its programs, and one of their files each. */
  tools: PackageKind['tools'];
  /** Holds `toolchain.sh`, which tells the two scripts here what to build with, and all that this needs. */
  folder: string;
  /** Each builds a program that lies beside the engine there, and answers its file. */
  programs?: ((cache: string) => string)[];
  /** Answers their environment, and lays beside the sources what the compiler needs to have built. */
  prepare?(target: Target): { env: Record<string, string>; addSources(folder: string): void };
}

export const CROSS_TOOLS: PackageKind['tools'] = [
  ...LIBRARY_TOOLS,
  ['meson', '/usr/bin/meson'],
  ['ninja-build', '/usr/bin/ninja'],
];

const HERE = 'scripts/pack/cross';

/** Builds the image engine once for its sources, and answers the folder that holds it with all its libraries. */
export function crossEngine(target: Target, toolchain: Toolchain, cache: string): string {
  const place = plainPath(join(root, cache));
  const [sources, libraries, engine] = ['sources', 'libraries', 'engine'].map((name) => join(place, name));
  const { env, addSources } = toolchain.prepare?.(target) ?? {};
  const system = `${target.platform}-${target.arch}`;
  const runScript = (name: string, ...words: string[]) =>
    run('sh', [`${HERE}/${name}`, `${toolchain.folder}/toolchain.sh`, ...words], { env, quiet: true });

  const forLibraries = [
    ...['libraries.sh', 'intl.c', 'libintl.h'].map((name) => `${HERE}/${name}`),
    toolchain.folder,
  ];
  step(`the engine's libraries for ${system}`, `${cache}/.libraries-made-from`, forLibraries, () => {
    for (const folder of [sources, libraries]) rmSync(folder, { recursive: true, force: true });
    mkdirSync(sources, { recursive: true });
    const own = ['zlib', 'libde265', 'libheif', 'libjpeg-turbo', 'lcms2', 'pcre2', 'glib2.0'];
    fetchSources(own, ownRelease(), sources);
    fetchSources(['libraw', 'lensfun'], NEWER_RELEASE, sources);
    addSources?.(sources);
    runScript('libraries.sh', sources, libraries, ...HEIF_PARTS);
    rmSync(sources, { recursive: true });
  });
  const forEngine = ['native/addon', 'native/src', `${HERE}/engine.sh`, 'package.json', 'package-lock.json'];
  step(`the engine for ${system}`, `${cache}/.engine-made-from`, [...forLibraries, ...forEngine], () => {
    rmSync(engine, { recursive: true, force: true });
    runScript('engine.sh', libraries, engine);
  });
  return engine;
}
