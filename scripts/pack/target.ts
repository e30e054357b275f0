/** What the command line of a pack asks for: "--linux --x64", or "nsis:x64", as release pipelines write it. */

export type Platform = 'win32' | 'darwin' | 'linux';
export type Arch = 'x64' | 'arm64';
export interface Target {
  platform: Platform;
  arch: Arch;
}

const ARCHS: Arch[] = ['x64', 'arm64'];

const hasFlag = (line: string, flag: string) => line.split(' ').includes(flag);
const namesArch = (line: string, arch: Arch) =>
  new RegExp(`:${arch}(?!\\w)`).test(line) || hasFlag(line, `--${arch}`);

export function packTargetPlatform(line: string, own = process.platform): Platform {
  if (hasFlag(line, '--win') || line.includes('nsis:')) return 'win32';
  if (hasFlag(line, '--mac') || /dmg:|zip:/.test(line)) return 'darwin';
  if (hasFlag(line, '--linux')) return 'linux';
  return own as Platform;
}

/** Of what a package is made. Windows runs programs for x64 on its other processors, too; the engine isn't built for those. */
export const contentTarget = (target: Target): Target =>
  target.platform === 'win32' ? { ...target, arch: 'x64' } : target;

/** Null: the command line leaves it open. */
const pinnedArch = (line: string) => ARCHS.find((arch) => namesArch(line, arch)) ?? null;

export const packTargetArch = (line: string, own = process.arch) => pinnedArch(line) ?? (own as Arch);

/** Only the flags and the disk image's own forms count here. */
export function macPackArchs(line: string): Arch[] {
  const isPinned = ARCHS.some(
    (arch) => hasFlag(line, `--${arch}`) || new RegExp(`(dmg|zip):${arch}(?!\\w)`).test(line),
  );
  return isPinned ? [packTargetArch(line)] : ARCHS;
}

/** A run may pack for several architectures, each of them on its own. */
export function packTargets(line: string): Target[] {
  const platform = packTargetPlatform(line);
  const archs = {
    win32: () => (pinnedArch(line) ? [packTargetArch(line)] : ARCHS),
    darwin: () => macPackArchs(line),
    linux: () => [packTargetArch(line)],
  };
  return archs[platform]().map((arch) => ({ platform, arch }));
}
