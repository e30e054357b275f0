import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addUpdateFeed } from '../feed';
import type { PackageKind } from '../kind';
import { packagedResourcesRoot } from '../layout';
import { PRODUCT } from '../product';
import { addIcon, desktopEntry, linkTree, squash, write } from './parts';

const RUNTIME = 'scripts/pack/linux/appimage-runtime.c';
const LIBRARIES = ['squashfuse_ll', 'squashfuse', 'fuse3', 'zstd', 'lzma', 'z', 'pthread'];

export const appImage: PackageKind = {
  name: 'AppImage',
  tools: [
    ['squashfs-tools', '/usr/bin/mksquashfs'],
    ['libsquashfuse-dev', '/usr/include/squashfuse/ll.h'],
    ['libfuse3-dev', '/usr/include/fuse3/fuse.h'],
    ['libzstd-dev', '/usr/include/zstd.h'],
    ['liblzma-dev', '/usr/include/lzma.h'],
    ['zlib1g-dev', '/usr/include/zlib.h'],
  ],
  updatesItself: true,
  make(appRoot, _, folder) {
    const root = join(folder, 'AppDir');
    const resources = packagedResourcesRoot(root, 'linux');
    linkTree(appRoot, root);
    symlinkSync(PRODUCT.program, join(root, 'AppRun'));
    write(root, `${PRODUCT.program}.desktop`, desktopEntry(PRODUCT.program));
    addIcon(root, `${PRODUCT.program}.png`);
    symlinkSync(`${PRODUCT.program}.png`, join(root, '.DirIcon'));
    // Its licence lets everyone link the runtime anew.
    copyFileSync(RUNTIME, join(resources, 'appimage-runtime.c'));
    addUpdateFeed(resources);

    const runtime = join(folder, 'runtime');
    const image = join(folder, 'image');
    execFileSync(
      'gcc',
      ['-Os', '-s', '-static', '-w', RUNTIME, '-o', runtime, ...LIBRARIES.map((name) => `-l${name}`)],
      {
        stdio: ['ignore', 'inherit', 'pipe'],
      },
    );
    squash(root, image, ['-comp', 'zstd', '-Xcompression-level', '19', '-b', '256K']);
    const program = readFileSync(runtime);
    // By this the system knows the file's kind.
    program.write('AI\x02', 8, 'latin1');
    const file = join(folder, `${PRODUCT.name}-${PRODUCT.version}.AppImage`);
    writeFileSync(file, Buffer.concat([program, readFileSync(image)]));
    chmodSync(file, 0o755);
    return file;
  },
};
