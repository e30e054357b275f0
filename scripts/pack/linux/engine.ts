import { copyFileSync, cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildAddon, root, run, step } from '../../setup.mjs';
import { fetchSources, inFolder, NEWER_RELEASE, ownRelease } from '../debian-source';
import type { PackageKind } from '../kind';
import { plainPath } from '../plain-path';
import type { PackagedEngine } from './engine-libraries';

const CACHE = join(root, '.cache/engine');

/** Debian packages that any making of its libraries takes, and one of their files each. */
export const LIBRARY_TOOLS: PackageKind['tools'] = [
  ['dpkg-dev', '/usr/bin/dpkg-source'],
  ['autoconf', '/usr/bin/autoconf'],
  ['automake', '/usr/bin/automake'],
  ['libtool', '/usr/bin/libtoolize'],
  ['cmake', '/usr/bin/cmake'],
];
export const ENGINE_TOOLS: PackageKind['tools'] = [
  ...LIBRARY_TOOLS,
  ['libjpeg-dev', '/usr/include/jpeglib.h'],
  ['liblcms2-dev', '/usr/include/lcms2.h'],
  ['libde265-dev', '/usr/include/libde265/de265.h'],
];

/** Phones write HEVC. An encoder would also bring its own licence, and AVIF is the image codec's work. */
export const HEIF_PARTS = [
  ...[
    'X265',
    'X264',
    'OpenH264_DECODER',
    'AOM_DECODER',
    'AOM_ENCODER',
    'DAV1D',
    'LIBSHARPYUV',
    'EXAMPLES',
    'GDK_PIXBUF',
  ].map((part) => `-DWITH_${part}=OFF`),
  '-DENABLE_PLUGIN_LOADING=OFF',
  '-DBUILD_TESTING=OFF',
  '-DBUILD_DOCUMENTATION=OFF',
];

const heifOptions = (libraries: string) => [
  ...HEIF_PARTS,
  '-DCMAKE_BUILD_TYPE=Release',
  '-DCMAKE_INSTALL_LIBDIR=lib',
  `-DCMAKE_INSTALL_PREFIX=${libraries}`,
];

/** The image engine as packages carry it: built with libraries of their own, which it is to find beside it. */
export function packagedEngine(): PackagedEngine {
  const self = 'scripts/pack/linux/engine.ts';
  step("the packaged engine's libraries", '.cache/engine/.libraries-made-from', [self], buildLibraries);
  step(
    'the packaged engine',
    '.cache/engine/.made-from',
    [self, 'native', 'package.json', 'package-lock.json'],
    () => {
      const folder = plainPath(CACHE);
      const native = join(folder, 'native');
      rmSync(native, { recursive: true, force: true });
      cpSync('native', native, { recursive: true, filter: (path) => path !== 'native/build' });
      // The engine asks the application above it for its version.
      copyFileSync('package.json', join(folder, 'package.json'));
      buildAddon(native, { PKG_CONFIG_PATH: join(folder, 'libraries/lib/pkgconfig') });
    },
  );
  return { engines: join(CACHE, 'native/build/Release'), libraries: join(CACHE, 'libraries/lib') };
}

function buildLibraries() {
  rmSync(CACHE, { recursive: true, force: true });
  const folder = plainPath(CACHE);
  const libraries = join(folder, 'libraries');
  const [raw] = fetchSources(['libraw'], NEWER_RELEASE, folder);
  const jobs = '-j4';
  const options = `--prefix='${libraries}' --disable-static --disable-examples`;
  inFolder(raw, `autoreconf -fi && ./configure ${options} && make ${jobs} install-strip`);
  const [heif] = fetchSources(['libheif'], ownRelease(), folder);
  run('cmake', ['-S', heif, '-B', `${heif}/build`, ...heifOptions(libraries)], { quiet: true });
  run('cmake', ['--build', `${heif}/build`, jobs, '--target', 'install/strip'], { quiet: true });
}
