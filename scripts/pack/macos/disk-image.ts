import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join, relative, resolve } from 'node:path';
import { addUpdateFeed, feedAddress } from '../feed';
import type { PackageKind } from '../kind';
import { packagedPrograms, packagedResourcesRoot } from '../layout';
import { PRODUCT } from '../product';
import type { Target } from '../target';
import { propertyList } from './bundle';
import { signBundle } from './signing';

const { name, version } = PRODUCT;

/** The window in which the user draws the application into its folder. */
export const DISK_IMAGE = {
  title: `${name} ${version}`,
  background: 'dmg-background.png',
  window: { width: 660, height: 420 },
  iconSize: 96,
  iconTextSize: 13,
  contents: [
    { name: `${name}.app`, x: 165, y: 235 },
    { name: '应用程序', link: '/Applications', x: 495, y: 235 },
  ],
};

const macFile = ({ arch }: Target, type: string) => `${name}-${version}-${arch}.${type}`;

/** Makes a bundle of the staged application, and signs it where there is a certificate. */
function makeBundle(appRoot: string, { arch }: Target, folder: string): string {
  const bundle = join(folder, `${name}.app`);
  execFileSync('cp', ['-R', appRoot, bundle]);
  const contents = join(bundle, 'Contents');
  const { node, entry } = packagedPrograms(bundle, 'darwin');
  const beside = (path: string) => `$here/${relative(contents, path)}`;
  const program = join(contents, 'MacOS', name);
  mkdirSync(join(contents, 'MacOS'), { recursive: true });
  writeFileSync(
    program,
    `#!/bin/sh\nhere=$(cd "$(dirname "$0")/.." && pwd)\nexec "${beside(node)}" "${beside(entry)}" "$@"\n`,
  );
  chmodSync(program, 0o755);
  writeFileSync(join(contents, 'Info.plist'), propertyList(arch));
  copyFileSync('build/icon.icns', join(contents, 'Resources/icon.icns'));
  addUpdateFeed(packagedResourcesRoot(bundle, 'darwin'));
  signBundle(bundle);
  return bundle;
}

export const dmg: PackageKind = {
  name: 'dmg',
  tools: [],
  make(appRoot, target, folder) {
    const root = join(folder, 'image');
    mkdirSync(root);
    makeBundle(appRoot, target, root);
    const { title, background, contents } = DISK_IMAGE;
    mkdirSync(join(root, '.background'));
    copyFileSync(join('build', background), join(root, '.background', background));
    for (const { name, link } of contents) if (link) symlinkSync(link, join(root, name));
    const draft = join(folder, 'draft.dmg');
    const file = join(folder, macFile(target, 'dmg'));
    const hdiutil = (...args: string[]) => execFileSync('hdiutil', args, { stdio: 'inherit' });
    hdiutil('create', '-ov', '-format', 'UDRW', '-volname', title, '-srcfolder', root, draft);
    hdiutil('attach', '-noautoopen', draft);
    execFileSync('osascript', ['-e', windowScript()], { stdio: 'inherit' });
    hdiutil('detach', join('/Volumes', title));
    hdiutil('convert', draft, '-ov', '-format', 'UDZO', '-o', file);
    return file;
  },
};

export function windowScript(): string {
  const { title, background, window, iconSize, iconTextSize, contents } = DISK_IMAGE;
  const places = contents.map(({ name, x, y }) => `    set position of item "${name}" to {${x}, ${y}}`);
  return `tell application "Finder"
  tell disk "${title}"
    open
    set current view of container window to icon view
    set toolbar visible of container window to false
    set statusbar visible of container window to false
    set the bounds of container window to {200, 120, ${200 + window.width}, ${120 + window.height}}
    set options to the icon view options of container window
    set arrangement of options to not arranged
    set icon size of options to ${iconSize}
    set text size of options to ${iconTextSize}
    set background picture of options to file ".background:${background}"
${places.join('\n')}
    update without registering applications
    close
  end tell
end tell`;
}

/** For the feed's folder: an installed application loads it to update itself. */
export const zip: PackageKind = {
  name: 'zip',
  tools: [['zip', '/usr/bin/zip']],
  updatesItself: true,
  make(appRoot, target, folder) {
    const bundle = makeBundle(appRoot, target, folder);
    const file = join(folder, macFile(target, 'zip'));
    if (process.platform === 'darwin') execFileSync('ditto', ['-c', '-k', '--keepParent', bundle, file]);
    else execFileSync('zip', ['-qry', resolve(file), basename(bundle)], { cwd: folder });
    return file;
  },
};

/** Lays out the application of an archive that Linux has made: signing and disk images are a Mac's work. */
export function unpackBundle(archive: string, appRoot: string) {
  const folder = `${appRoot}-unpacked`;
  for (const place of [folder, appRoot]) rmSync(place, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  if (process.platform === 'darwin') execFileSync('ditto', ['-x', '-k', archive, folder]);
  else execFileSync('unzip', ['-q', archive, '-d', folder]);
  renameSync(join(folder, `${name}.app`), appRoot);
  rmSync(folder, { recursive: true });
}

/** Only a Mac can make disk images. */
export function macPackTargets(system = process.platform) {
  if (system !== 'darwin') return [zip];
  return feedAddress() ? [dmg, zip] : [dmg];
}
