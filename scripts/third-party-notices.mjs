/**
 * Writes the notices of everything that ships with the application: of what is installed here, or, with `FILE SYSTEM
 * FOLDER`, of a package for that system, whose npm packages lie below the folder. Uses Node alone.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readManifest } from './models/manifest.mjs';
import { root } from './setup.mjs';

const [notices = join(root, 'resources/THIRD-PARTY-NOTICES.md'), system = process.platform, tree = root] =
  process.argv.slice(2);

const LICENSE_FILE = /^(licen[cs]e|copying|notice|thirdparty|third-party)/i;

/**
 * Beside the image engine, and within the program that begins an AppImage. Debian keeps the full texts. Some are only in
 * the packages for the named systems.
 */
const NATIVE = [
  ['LibRaw', 'LGPL-2.1 or CDDL-1.0', 'https://www.libraw.org', 'libraw20'],
  ['Lensfun', 'LGPL-3.0', 'https://lensfun.github.io', 'liblensfun1'],
  ['Lensfun lens database', 'CC-BY-SA-3.0', 'https://lensfun.github.io', 'liblensfun-data-v1'],
  ['libheif', 'LGPL-3.0', 'https://github.com/strukturag/libheif', 'libheif1'],
  ['libde265', 'LGPL-3.0', 'https://github.com/strukturag/libde265', 'libde265-0'],
  ['Little CMS', 'MIT', 'https://www.littlecms.com', 'liblcms2-2'],
  ['GLib', 'LGPL-2.1', 'https://www.gtk.org', 'libglib2.0-0'],
  ['PCRE2', 'BSD-3-Clause', 'https://www.pcre.org', 'libpcre2-8-0'],
  ['libjpeg-turbo', 'IJG and BSD-3-Clause', 'https://libjpeg-turbo.org', 'libjpeg62-turbo'],
  [
    'GNU OpenMP',
    'GPL-3.0 with GCC Runtime Library Exception',
    'https://gcc.gnu.org',
    'libgomp1',
    'linux win32',
  ],
  ['zlib', 'Zlib', 'https://zlib.net', 'zlib1g'],
  ['libfuse', 'LGPL-2.1', 'https://github.com/libfuse/libfuse', 'libfuse3-dev', 'linux'],
  ['squashfuse', 'BSD-2-Clause', 'https://github.com/vasi/squashfuse', 'libsquashfuse-dev', 'linux'],
  ['Zstandard', 'BSD-3-Clause', 'https://facebook.github.io/zstd', 'libzstd-dev', 'linux'],
  ['XZ Utils', 'public domain', 'https://tukaani.org/xz', 'liblzma-dev', 'linux'],
  [
    'C++ runtime of GCC',
    'GPL-3.0 with GCC Runtime Library Exception',
    'https://gcc.gnu.org',
    'gcc-mingw-w64-base',
    'win32',
  ],
  ['winpthreads', 'MIT and BSD-3-Clause', 'https://www.mingw-w64.org', 'mingw-w64-common', 'win32'],
  ['libc++ and OpenMP of LLVM', 'Apache-2.0', 'https://llvm.org', '', 'darwin'],
  ['Compiler runtime, copyright (c) Zig contributors', 'MIT', 'https://ziglang.org', '', 'darwin'],
];

function nativeComponents() {
  const shipped = NATIVE.filter(([, , , , systems]) => !systems || systems.split(' ').includes(system));
  return shipped.map(([name, license, home, debian]) => {
    const file = `/usr/share/doc/${debian}/copyright`;
    const text = debian && existsSync(file) ? readFileSync(file, 'utf8') : licenseText(license);
    return { title: `${name} (${license})`, home, text };
  });
}

function npmPackages() {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  return Object.entries(packages)
    .filter(([path, { dev }]) => path && !dev && existsSync(join(tree, path)))
    .map(([path, { license }]) => {
      const folder = join(tree, path);
      const { version, homepage, repository } = JSON.parse(
        readFileSync(join(folder, 'package.json'), 'utf8'),
      );
      const files = readdirSync(folder).filter((name) => LICENSE_FILE.test(name));
      const texts = files.map((name) => readFileSync(join(folder, name), 'utf8'));
      return {
        title: `${path.split('node_modules/').at(-1)} ${version} (${license ?? 'see below'})`,
        home: homepage ?? repository?.url ?? repository ?? '',
        text: texts.join('\n') || licensesWithin(folder) || licenseText(license),
      };
    });
}

/** A package of compiled libraries lists theirs. */
function licensesWithin(folder) {
  const file = join(folder, 'README.md');
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  return /^## Licensing\n(.*?\|.*?)(?=^#|(?![^]))/ms.exec(text)?.[1] ?? '';
}

/** Only a checkout that packages are made in has one. */
function portableNode() {
  const file = join(root, 'resources/node/LICENSE');
  if (!existsSync(file)) return [];
  return [{ title: 'Node.js (MIT)', home: 'https://nodejs.org', text: readFileSync(file, 'utf8') }];
}

/** For those that name their licence without its text. */
function licenseText(license) {
  const file = join(root, `scripts/licenses/${license}.txt`);
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}

function models() {
  return readManifest()
    .filter(({ license }) => license)
    .map(({ path, license, origin, copyright }) => {
      const text = licenseText(license);
      return {
        title: `${path.slice('resources/'.length)} (${license})`,
        home: origin,
        text: copyright ? `${copyright}\n\n${text}` : text,
      };
    });
}

/** Components with the same text share it. */
function sections(components) {
  const byText = new Map();
  for (const component of components) {
    const text = component.text.trim();
    byText.set(text, [...(byText.get(text) ?? []), component]);
  }
  return [...byText].map(([text, members]) => {
    const list = members.map(({ title, home }) => `- ${title}${home && `: ${home}`}`).join('\n');
    return `${list}\n${text && `\n\`\`\`\n${text}\n\`\`\`\n`}`;
  });
}

writeFileSync(
  notices,
  `# 第三方组件声明

Orvane Tavio 随附以下开源组件，其版权归各自作者所有。

## 图像引擎与系统组件

${sections(nativeComponents()).join('\n')}
## 程序组件

${sections([...portableNode(), ...npmPackages()]).join('\n')}
## AI 模型

${sections(models()).join('\n')}`,
);
