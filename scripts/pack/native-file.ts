import { execFileSync } from 'node:child_process';
import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Arch, Target } from './target';

const ELF_MACHINES: Record<number, Arch> = { 0x3e: 'x64', 0xb7: 'arm64' };
const PE_MACHINES: Record<number, Arch> = { 0x8664: 'x64', 0xaa64: 'arm64' };
const MACH_CPUS: Record<number, Arch> = { 0x01000007: 'x64', 0x0100000c: 'arm64' };

/** The system and processor that a program or library was built for. Null for any other file. */
export function nativeTarget(file: string): Target | null {
  const head = Buffer.alloc(4096);
  const fd = openSync(file, 'r');
  const length = readSync(fd, head, 0, head.length, 0);
  closeSync(fd);
  if (length < 64) return null;
  const of = (platform: Target['platform'], arch?: Arch) => (arch ? { platform, arch } : null);
  if (head.readUInt32BE(0) === 0x7f454c46) return of('linux', ELF_MACHINES[head.readUInt16LE(18)]);
  if (head.readUInt32LE(0) === 0xfeedfacf) return of('darwin', MACH_CPUS[head.readUInt32LE(4)]);
  const pe = head.readUInt32LE(60);
  if (head.toString('latin1', 0, 2) !== 'MZ' || pe > head.length - 6) return null;
  return head.toString('latin1', pe, pe + 2) === 'PE'
    ? of('win32', PE_MACHINES[head.readUInt16LE(pe + 4)])
    : null;
}

/** The versions of the C and C++ runtime on the oldest systems that packages are made for, such as Ubuntu 22.04. */
const OLDEST_RUNTIME: Record<string, string> = { GLIBC: '2.35', GLIBCXX: '3.4.30' };

/** Of a Linux program or library: the libraries that it asks for by name, and which newer runtime, if any. */
export function linkageOf(file: string) {
  const text = execFileSync('objdump', ['-p', file], { encoding: 'utf8', maxBuffer: 2 ** 24 });
  const needed = [...text.matchAll(/^ *NEEDED +(\S+)/gm)].map(([, name]) => name);
  const tooNew = [...text.matchAll(/\b(GLIBC|GLIBCXX)_(\d[\d.]*)/g)]
    .filter(([, library, version]) => isNewer(version, OLDEST_RUNTIME[library]))
    .map(([version]) => version);
  return { needed, tooNew: [...new Set(tooNew)] };
}

const isNewer = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true }) > 0;

/** What every Linux has that runs a C++ program; all else comes with the package. */
export const isOfSystem = (library: string) =>
  /^(ld-linux.*|lib(c|m|dl|rt|pthread|resolv|stdc\+\+|gcc_s))\.so/.test(library);

/** What every Windows has, and what comes with the C++ runtime that the installer brings. */
const OF_WINDOWS =
  /^(api-ms-win-|ext-ms-|kernel32|kernelbase|ntdll|user32|gdi32|advapi32|shell32|shlwapi|ole32|oleaut32|ws2_32|winmm|crypt32|bcrypt|bcryptprimitives|secur32|iphlpapi|dnsapi|winhttp|psapi|userenv|dbghelp|setupapi|dxgi|dxcore|d3d1[12]|version|credui|rpcrt4|msvcrt|ucrtbase|vcruntime140|msvcp140|concrt140|node\.exe)/i;

/** Of a Windows program or library: those that lie neither beside it nor in the system. */
export function absentLibrariesOf(file: string): string[] {
  const text = execFileSync('objdump', ['-p', file], { encoding: 'utf8', maxBuffer: 2 ** 26 });
  const beside = new Set(readdirSync(dirname(file)).map((name) => name.toLowerCase()));
  return [...text.matchAll(/DLL Name: (\S+)/g)]
    .map(([, name]) => name)
    .filter((name) => !OF_WINDOWS.test(name) && !beside.has(name.toLowerCase()));
}

/** What a package manager has linked with its own libraries runs on no other machine. */
export function linksOwnLibraries(program: string, platform: string): boolean {
  if (platform !== process.platform) return false;
  if (platform === 'linux') return !linkageOf(program).needed.every(isOfSystem);
  if (platform !== 'darwin') return false;
  try {
    return /\/opt\/homebrew\/|\/usr\/local\/opt\//.test(
      execFileSync('otool', ['-L', program], { encoding: 'utf8' }),
    );
  } catch {
    return false;
  }
}
