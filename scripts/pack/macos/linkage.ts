import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Arch } from '../target';
import { OLDEST_SYSTEM } from './bundle';

/** Apple's own programs bear the names without "llvm-". */
const tool = (name: string, ...args: string[]) =>
  execFileSync(process.platform === 'darwin' ? name : `llvm-${name}`, args, {
    encoding: 'utf8',
    stdio: 'pipe',
    maxBuffer: 2 ** 26,
  });

const found = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, word]) => word);

/**
 * Why programs and libraries of a package would not load on a Mac. A name that nothing provides shows there alone, at
 * its first use: the linker takes each one for one of Node's.
 */
export function macFaults(files: string[], arch: Arch, node: string): string[] {
  const ofNode = new Set(found(tool('nm', '-g', '--defined-only', node), / (\S+)$/gm));
  return files.flatMap((file) => faultsOf(file, arch, ofNode).map((fault) => `${file} ${fault}`));
}

function faultsOf(file: string, arch: Arch, ofNode: Set<string>): string[] {
  const head = tool('objdump', '--macho', '--private-headers', file);
  const [oldest] = found(head, /^ *(?:minos|version) (\d+[\d.]*)$/gm);
  const isTooNew = oldest.localeCompare(OLDEST_SYSTEM[arch], 'en', { numeric: true }) > 0;
  const wanted = found(
    tool('nm', '-m', '-u', file),
    /\(undefined\) external (\S+) \(dynamically looked up\)/g,
  );
  return [
    ...(isTooNew ? [`is for macOS ${oldest}`] : []),
    // The system ends whoever loads one without.
    ...(arch === 'arm64' && !head.includes('LC_CODE_SIGNATURE') ? ['has no signature'] : []),
    ...absentLibraries(file, head).map((name) => `needs ${name}`),
    ...wanted.filter((name) => !ofNode.has(name)).map((name) => `asks Node for ${name}`),
  ];
}

function absentLibraries(file: string, head: string): string[] {
  const folders = found(head, /cmd LC_RPATH\n.*\n *path (.+) \(offset/g);
  const own = (name: string) => name.replace('@loader_path', dirname(file));
  return found(head, /cmd LC_LOAD_DYLIB\n.*\n *name (.+) \(offset/g).filter((name) => {
    if (/^\/(usr\/lib|System\/Library)\//.test(name)) return false;
    const places = name.startsWith('@rpath/')
      ? folders.map((folder) => name.replace('@rpath', folder))
      : [name];
    return !places.some((place) => existsSync(own(place)));
  });
}
