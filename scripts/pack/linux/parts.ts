import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PRODUCT } from '../product';

/** Debian's and snap's names. */
export const DEBIAN_ARCH = { x64: 'amd64', arm64: 'arm64' };

/** The window has the program's name as its class, so that the dock shows it as the application's. */
export const desktopEntry = (icon: string) => `[Desktop Entry]
Type=Application
Name=${PRODUCT.name}
Comment=照片挑选、修图与交付
Exec=${PRODUCT.program}
Icon=${icon}
Terminal=false
Categories=Utility;
StartupWMClass=${PRODUCT.program}
`;

export function linkTree(from: string, to: string) {
  mkdirSync(dirname(to), { recursive: true });
  execFileSync('cp', ['-al', from, to]);
}

export function write(folder: string, name: string, content: string, mode = 0o644) {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content, { mode });
}

export function addIcon(folder: string, name: string) {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  copyFileSync('build/icon.png', file);
}

/** Everything in the folder becomes root's. */
export function squash(folder: string, file: string, options: string[]) {
  const quiet = ['-no-progress', '-quiet', '-noappend', '-all-root'];
  execFileSync('mksquashfs', [folder, file, ...quiet, ...options]);
}
