import { execFileSync } from 'node:child_process';
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { buildAddon, needSystemPackages, root, run, step } from '../../setup.mjs';
import type { PackagedEngine } from './engine-libraries';

/** Debian's names of its releases: this machine's own one, and one whose library knows today's cameras. */
const OWN_RELEASE = /VERSION_CODENAME=(\w+)/.exec(readFileSync('/etc/os-release', 'utf8'))?.[1] ?? '';
const NEWER_RELEASE = 'trixie';

const folder = join(root, '.cache/engine');
const libraries = join(folder, 'libraries');

const TOOLS: [name: string, file: string][] = [
  ['dpkg-dev', '/usr/bin/dpkg-source'],
  ['autoconf', '/usr/bin/autoconf'],
  ['automake', '/usr/bin/automake'],
  ['libtool', '/usr/bin/libtoolize'],
  ['cmake', '/usr/bin/cmake'],
  ['libjpeg-dev', '/usr/include/jpeglib.h'],
  ['liblcms2-dev', '/usr/include/lcms2.h'],
  ['libde265-dev', '/usr/include/libde265/de265.h'],
];

/** Phones write HEVC. An encoder would also bring its own licence, and AVIF is the image codec's work. */
const HEIF_OPTIONS = [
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
  '-DCMAKE_BUILD_TYPE=Release',
  '-DCMAKE_INSTALL_LIBDIR=lib',
  `-DCMAKE_INSTALL_PREFIX=${libraries}`,
];

/** The image engine as packages carry it: built with libraries of their own, which it is to find beside it. */
export async function packagedEngine(): Promise<PackagedEngine> {
  await needSystemPackages(TOOLS.map(([name, file]) => [name, () => existsSync(file)]));
  const self = 'scripts/pack/linux/engine.ts';
  step("the packaged engine's libraries", '.cache/engine/.libraries-made-from', [self], buildLibraries);
  step(
    'the packaged engine',
    '.cache/engine/.made-from',
    [self, 'native', 'package.json', 'package-lock.json'],
    () => {
      const native = join(folder, 'native');
      rmSync(native, { recursive: true, force: true });
      cpSync('native', native, { recursive: true, filter: (path) => path !== 'native/build' });
      // The engine asks the application above it for its version.
      copyFileSync('package.json', join(folder, 'package.json'));
      buildAddon(native, { PKG_CONFIG_PATH: join(libraries, 'lib/pkgconfig') });
    },
  );
  return { engines: join(folder, 'native/build/Release'), libraries: join(libraries, 'lib') };
}

function buildLibraries() {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const raw = fetchSource('libraw', NEWER_RELEASE);
  const jobs = '-j4';
  const options = `--prefix='${libraries}' --disable-static --disable-examples`;
  inFolder(raw, `autoreconf -fi && ./configure ${options} && make ${jobs} install-strip`);
  const heif = fetchSource('libheif', OWN_RELEASE);
  run('cmake', ['-S', heif, '-B', `${heif}/build`, ...HEIF_OPTIONS], { quiet: true });
  run('cmake', ['--build', `${heif}/build`, jobs, '--target', 'install/strip'], { quiet: true });
}

const inFolder = (place: string, command: string) =>
  run('sh', ['-c', `cd "$1" && ${command}`, 'sh', place], { quiet: true });

/** Leaves the machine's own lists of packages alone. */
function fetchSource(name: string, release: string): string {
  const place = join(folder, name);
  const lists = join(folder, `lists-${release}`);
  mkdirSync(join(lists, 'partial'), { recursive: true });
  mkdirSync(place);
  const sources = join(folder, `${release}.list`);
  writeFileSync(sources, sourcesOf(release));
  const settings = [
    `Dir::Etc::sourcelist=${sources}`,
    'Dir::Etc::sourceparts=/dev/null',
    `Dir::State::lists=${lists}`,
    'Dir::Cache::pkgcache=',
    'Dir::Cache::srcpkgcache=',
    'APT::Sandbox::User=root',
  ].flatMap((setting) => ['-o', setting]);
  run('apt-get', [...settings, 'update'], { quiet: true });
  inFolder(place, `apt-get ${settings.map((word) => `'${word}'`).join(' ')} source ${name}`);
  return join(place, readdirSync(place, { withFileTypes: true }).find((entry) => entry.isDirectory())!.name);
}

/** From where this machine gets its packages and their security updates. */
function sourcesOf(release: string): string {
  const wanted = ['--format', '$(REPO_URI) $(RELEASE)', 'Origin: Debian', 'Created-By: Packages'];
  const places = execFileSync('apt-get', ['indextargets', ...wanted], { encoding: 'utf8' }).trim();
  if (!places || !OWN_RELEASE)
    throw new Error(
      "The engine's libraries are built from Debian's sources, which this machine can't reach.",
    );
  const key = '/usr/share/keyrings/debian-archive-keyring.gpg';
  return places
    .split('\n')
    .map((place) => `deb-src [signed-by=${key}] ${place.replace(OWN_RELEASE, release)} main\n`)
    .join('');
}
