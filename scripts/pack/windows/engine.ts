import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, step } from '../../setup.mjs';
import { fetchSources, NEWER_RELEASE, ownRelease } from '../debian-source';
import type { PackageKind } from '../kind';
import { HEIF_PARTS } from '../linux/engine';
import { plainPath } from '../plain-path';

export const ENGINE_TOOLS: PackageKind['tools'] = [
  ['g++-mingw-w64-x86-64-posix', '/usr/bin/x86_64-w64-mingw32-g++-posix'],
  ['libz-mingw-w64-dev', '/usr/x86_64-w64-mingw32/include/zlib.h'],
  ['dpkg-dev', '/usr/bin/dpkg-source'],
  ['autoconf', '/usr/bin/autoconf'],
  ['automake', '/usr/bin/automake'],
  ['libtool', '/usr/bin/libtoolize'],
  ['cmake', '/usr/bin/cmake'],
  ['meson', '/usr/bin/meson'],
  ['ninja-build', '/usr/bin/ninja'],
];

const HERE = 'scripts/pack/windows';

/** Builds the image engine for Windows, once for its sources, and answers the folder that holds it with all its DLLs. */
export function windowsEngine(cache: string): string {
  const folder = plainPath(join(root, cache));
  const [libraries, engine] = [join(folder, 'libraries'), join(folder, 'engine')];
  step("the Windows engine's libraries", `${cache}/.libraries-made-from`, [`${HERE}/libraries.sh`], () => {
    const sources = join(folder, 'sources');
    for (const folder of [sources, libraries]) rmSync(folder, { recursive: true, force: true });
    mkdirSync(sources, { recursive: true });
    const own = ['libde265', 'libheif', 'libjpeg-turbo', 'lcms2', 'pcre2', 'glib2.0'];
    fetchSources(own, ownRelease(), sources);
    fetchSources(['libraw', 'lensfun'], NEWER_RELEASE, sources);
    run('sh', [`${HERE}/libraries.sh`, sources, libraries, ...HEIF_PARTS], { quiet: true });
    rmSync(sources, { recursive: true });
  });
  const made = [
    'native/addon',
    'native/src',
    `${HERE}/libraries.sh`,
    `${HERE}/engine.sh`,
    'package.json',
    'package-lock.json',
  ];
  step('the Windows engine', `${cache}/.engine-made-from`, made, () => {
    rmSync(engine, { recursive: true, force: true });
    run('sh', [`${HERE}/engine.sh`, libraries, engine], { quiet: true });
  });
  return engine;
}

/** Builds the program that speaks for the application on the Windows desktop, and answers its file. */
export function desktopProgram(cache: string): string {
  const file = join(root, cache, 'desktop.exe');
  const made = ['native/windows', `${HERE}/desktop.sh`, 'build/icon.ico'];
  step('the program for the Windows desktop', `${cache}/.desktop-made-from`, made, () =>
    run('sh', [`${HERE}/desktop.sh`, file], { quiet: true }),
  );
  return file;
}
