import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, mkdirSync, openSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { run as runProgram, step } from '../setup.mjs';

export const CACHE = '.cache/windows/wine';
export const HERE = 'scripts/wine';
/** What Windows would be. */
export const PREFIX = resolve(CACHE, 'prefix');
/** Wine puts what is on the Windows desktop, and its menus, into the user's own folders. */
const HOME = resolve(CACHE, 'home');

const environment = {
  ...process.env,
  HOME,
  WINEPREFIX: PREFIX,
  WINEARCH: 'win64',
  WINEDEBUG: '-all',
  // It would offer to install them.
  WINEDLLOVERRIDES: 'mscoree=;mshtml=',
};

/** Answers the program's status. Node in Wine can write to files alone. */
export async function wine(program: string, args: string[], log: string, { env = {}, cwd = '.' } = {}) {
  const output = openSync(log, 'w');
  const child = spawn('wine', [program, ...args], {
    cwd,
    env: { ...environment, ...env },
    stdio: ['ignore', output, output],
  });
  closeSync(output);
  const [status] = await once(child, 'exit');
  return status as number | null;
}

export async function preparePrefix() {
  const compiler = 'x86_64-w64-mingw32-gcc-posix';
  const build = (args: string[]) => runProgram(compiler, ['-O2', '-s', ...args], { quiet: true });
  const stamp = join(CACHE, '.made-from');
  if (!existsSync(PREFIX)) {
    rmSync(stamp, { force: true });
    for (const folder of [HOME, PREFIX]) mkdirSync(folder, { recursive: true });
    await wine('wineboot', ['--init'], join(CACHE, 'wineboot.log'));
    await wine('winecfg', ['-v', 'win10'], join(CACHE, 'winecfg.log'));
  }
  step("Wine's programs", stamp, [HERE], () => {
    const system = join(PREFIX, 'drive_c/windows/system32');
    build(['-shared', '-o', join(system, 'bcryptprimitives.dll'), `${HERE}/bcryptprimitives.c`]);
    build(['-o', join(system, 'ps.exe'), `${HERE}/ps.c`, '-lntdll']);
    build(['-municode', '-o', join(CACHE, 'browser.exe'), `${HERE}/browser.c`, '-lws2_32']);
  });
}
