import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, step } from '../../setup.mjs';
import { fetchSources, NEWER_RELEASE, ownRelease } from '../debian-source';
import type { PackageKind } from '../kind';
import { HEIF_PARTS } from '../linux/engine';
import { plainPath } from '../plain-path';
import type { Target } from '../target';

/** What builds the image engine for another system. */
export interface Toolchain {
  /** Debian packages with its programs, and one of their files each. */
  tools: PackageKind['tools'];
  /** The compiler and linker, as the two scripts here ask for them. */
  script: string;
  /** Each builds a program that lies beside the engine there, and answers its file. */
  programs?: ((cache: string) => string)[];
  /** Answers the script's environment, and lays beside the sources what the compiler needs to have built. */
  prepare?(target: Target): { env: Record<string, string>; addSources(folder: string): void };
}

export const ENGINE_TOOLS: PackageKind['tools'] = [
  ['dpkg-dev', '/usr/bin/dpkg-source'],
  ['autoconf', '/usr/bin/autoconf'],
  ['automake', '/usr/bin/automake'],
  ['libtool', '/usr/bin/libtoolize'],
  ['cmake', '/usr/bin/cmake'],
  ['meson', '/usr/bin/meson'],
  ['ninja-build', '/usr/bin/ninja'],
];

const HERE = 'scripts/pack/cross';

/** Builds the image engine once for its sources, and answers the folder that holds it with all its libraries. */
export function crossEngine(target: Target, { script, prepare }: Toolchain, cache: string): string {
  const folder = plainPath(join(root, cache));
  const [libraries, engine] = [join(folder, 'libraries'), join(folder, 'engine')];
  const { env, addSources } = prepare?.(target) ?? {};
  const named = `${target.platform}-${target.arch}`;
  step(
    `the engine's libraries for ${named}`,
    `${cache}/.libraries-made-from`,
    [`${HERE}/libraries.sh`, script],
    () => {
      const sources = join(folder, 'sources');
      for (const folder of [sources, libraries]) rmSync(folder, { recursive: true, force: true });
      mkdirSync(sources, { recursive: true });
      const own = ['zlib', 'libde265', 'libheif', 'libjpeg-turbo', 'lcms2', 'pcre2', 'glib2.0'];
      fetchSources(own, ownRelease(), sources);
      fetchSources(['libraw', 'lensfun'], NEWER_RELEASE, sources);
      addSources?.(sources);
      run('sh', [`${HERE}/libraries.sh`, script, sources, libraries, ...HEIF_PARTS], { env, quiet: true });
      rmSync(sources, { recursive: true });
    },
  );
  const made = [
    'native',
    `${HERE}/libraries.sh`,
    `${HERE}/engine.sh`,
    script,
    'package.json',
    'package-lock.json',
  ];
  step(`the engine for ${named}`, `${cache}/.engine-made-from`, made, () => {
    rmSync(engine, { recursive: true, force: true });
    run('sh', [`${HERE}/engine.sh`, script, libraries, engine], { env, quiet: true });
  });
  return engine;
}
