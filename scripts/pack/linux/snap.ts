import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { PackageKind } from '../kind';
import { PRODUCT } from '../product';
import { addIcon, DEBIAN_ARCH, desktopEntry, linkTree, write } from './parts';

const { program, version } = PRODUCT;

export const snap: PackageKind = {
  name: 'snap',
  tools: [
    ['snapd', '/usr/bin/snap'],
    ['squashfs-tools', '/usr/bin/mksquashfs'],
  ],
  make(appRoot, { arch }, folder) {
    const root = join(folder, program);
    linkTree(appRoot, root);
    write(root, 'meta/snap.yaml', metadata(DEBIAN_ARCH[arch]));
    addIcon(root, 'meta/gui/icon.png');
    write(root, `meta/gui/${program}.desktop`, desktopEntry('${SNAP}/meta/gui/icon.png'));
    const file = `${program}_${version}_${DEBIAN_ARCH[arch]}.snap`;
    execFileSync('snap', ['pack', '--compression=xz', `--filename=${file}`, root, folder], { stdio: 'pipe' });
    return join(folder, file);
  },
};

/** The window's browser lies outside, where a confined application could not start it. */
const metadata = (arch: string) => `name: ${program}
title: ${PRODUCT.name}
version: '${version}'
summary: Photo culling, retouching, export and delivery
description: ${PRODUCT.name} is for portrait and event photographers.
base: core22
architectures: [${arch}]
confinement: classic
grade: stable
apps:
  ${program}:
    command: ${program}
`;
