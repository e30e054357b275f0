import { execFileSync } from 'node:child_process';
import {
  constants,
  copyFileSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { windowsProgram } from '#shell/windows-program';

interface Places {
  /** All users of the machine may write there. */
  shared: string;
  /** The user's own file, which tells where his copy lies. */
  record: string;
}

/**
 * A copy of the folder in the shared place. What lies there is run, so a copy counts only if this user has made its
 * folder, in which nobody else may write, and if it holds the very same files.
 */
export function ownCopyOf(folder: string, { shared, record }: Places): string {
  const former = recordedCopy(record);
  if (former && holdsTheSame(folder, former)) return former;
  const copy = mkdtempSync(join(shared, 'orvane-tavio-'));
  try {
    keepOthersOut(copy);
    for (const name of readdirSync(folder))
      copyFileSync(join(folder, name), join(copy, name), constants.COPYFILE_EXCL);
    if (!holdsTheSame(folder, copy)) throw new Error(`${copy} was changed while it was made`);
    // Another process of the application may have been quicker.
    const other = recordedCopy(record);
    if (other && other !== former && holdsTheSame(folder, other)) {
      remove(copy);
      return other;
    }
    mkdirSync(dirname(record), { recursive: true });
    writeFileSync(record, JSON.stringify({ path: copy, id: idOf(copy) }));
  } catch (error) {
    remove(copy);
    throw error;
  }
  if (former) remove(former);
  return copy;
}

/** Its number on the disk tells it from a folder that somebody else has put in its place. */
function recordedCopy(record: string): string | null {
  try {
    const { path, id } = JSON.parse(readFileSync(record, 'utf8')) as { path: string; id: string };
    return idOf(path) === id ? path : null;
  } catch {
    return null;
  }
}

function idOf(folder: string): string {
  const { dev, ino, birthtimeNs } = lstatSync(folder, { bigint: true });
  return [dev, ino, birthtimeNs].join(' ');
}

function holdsTheSame(folder: string, copy: string): boolean {
  try {
    const names = readdirSync(folder).sort();
    return (
      names.join('\n') === readdirSync(copy).sort().join('\n') &&
      names.every((name) => readFileSync(join(folder, name)).equals(readFileSync(join(copy, name))))
    );
  } catch {
    return false;
  }
}

/** Elsewhere the folder's mode says so. */
function keepOthersOut(folder: string) {
  if (process.platform !== 'win32') return;
  const ownerAlone = '*S-1-3-4:(OI)(CI)F';
  execFileSync(windowsProgram('System32', 'icacls.exe'), [folder, '/inheritance:r', '/grant:r', ownerAlone], {
    stdio: 'ignore',
    windowsHide: true,
  });
}

/** A process that still runs from there keeps what it has loaded. */
function remove(copy: string) {
  try {
    rmSync(copy, { recursive: true, force: true });
  } catch (error) {
    console.error('[ai] a former copy of the runtime stays:', error);
  }
}
