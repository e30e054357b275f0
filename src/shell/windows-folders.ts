import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { windowsProgram } from './windows-program';

const KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer\User Shell Folders`;

/** The registry's names of them. */
const FOLDERS = { pictures: 'My Pictures', downloads: '{374DE290-123F-4565-9164-39C4925E467B}' };

/** Where the system has the user's folders: a cloud drive moves them, and so may the user. */
export function windowsUserFolders(temp: string): Partial<typeof FOLDERS> {
  const folder = mkdtempSync(join(temp, 'pellux-folders-'));
  try {
    // What the program prints is in the console's letters, which lack those of many names.
    const file = join(folder, 'folders.reg');
    execFileSync(windowsProgram('System32', 'reg.exe'), ['export', KEY, file, '/y'], {
      stdio: 'ignore',
      windowsHide: true,
    });
    return foldersIn(readFileSync(file, 'utf16le'));
  } catch (error) {
    console.error("[shell] the system doesn't tell where the user's folders are:", error);
    return {};
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

export function foldersIn(exported: string): Partial<typeof FOLDERS> {
  const lines = exported.replace(/\\\r?\n\s*/g, '').split(/\r?\n/);
  const find = (name: string) => {
    const value = lines.find((line) => line.startsWith(`"${name}"=`))?.slice(name.length + 3);
    return value && textOf(value).replace(/%([^%]+)%/g, (all, variable) => process.env[variable] ?? all);
  };
  const found = Object.entries(FOLDERS).map(([folder, name]) => [folder, find(name)]);
  return Object.fromEntries(found.filter(([, path]) => path));
}

/** Text with variables in it is exported as its bytes. */
function textOf(value: string): string {
  const [, bytes] = /^hex\(2\):(.*)$/.exec(value) ?? [];
  if (bytes === undefined) return value.slice(1, -1).replace(/\\(.)/g, '$1');
  return Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0+$/, '');
}
