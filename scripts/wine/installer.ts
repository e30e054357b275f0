import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { applicationFolder, packagedPrograms } from '../pack/layout';
import { linkTree, write } from '../pack/linux/parts';
import { PRODUCT } from '../pack/product';
import { installerScript } from '../pack/windows/installer';
import { run as runProgram } from '../setup.mjs';
import { CACHE, PREFIX, wine } from './prefix';

/** Tells that it runs, and goes on until it is asked to end. */
const APPLICATION = `const { existsSync, writeFileSync } = require('node:fs');
writeFileSync(__dirname + '/runs', '');
setInterval(() => existsSync(__dirname + '/ends') && process.exit(), 50);
`;

const USER = join(PREFIX, 'drive_c/users', userInfo().username, 'AppData');
const INSTALLED = join(USER, 'Local/Programs/pellux-studio');
const MENU = 'AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs';

async function until(what: string, isSo: () => boolean) {
  for (const end = Date.now() + 60_000; !isSo(); await pause(50))
    if (Date.now() > end) throw new Error(`The installer's test waits in vain: ${what}`);
}

/** Of a small application in place of the real one, which would take minutes to pack. */
function makeInstaller(stagedApplication: string): string {
  const folder = join(CACHE, 'installer');
  const small = join(folder, 'application');
  rmSync(folder, { recursive: true, force: true });
  const places = [stagedApplication, small].map((root) => [
    packagedPrograms(root, 'win32').node,
    join(applicationFolder(root, 'win32'), 'native/build/Release/desktop.exe'),
  ]);
  places[0].forEach((program, index) => linkTree(program, places[1][index]));
  write(applicationFolder(small, 'win32'), 'out/main/index.js', APPLICATION);
  const [script, setup] = ['setup.nsi', 'setup.exe'].map((name) => join(folder, name));
  const quickly = installerScript(small, setup).replace('/SOLID lzma', 'zlib');
  writeFileSync(script, `\ufeff${quickly}`);
  runProgram('makensis', ['-V2', script], { quiet: true });
  return setup;
}

/** Installs, starts it from the menu, refuses to install or remove what runs, and removes it. */
export async function checkInstaller(stagedApplication: string) {
  const setup = makeInstaller(stagedApplication);
  const main = join(applicationFolder(INSTALLED, 'win32'), 'out/main');
  const uninstaller = join(INSTALLED, 'uninstall.exe');
  const expectStatus = async (wanted: number, program: string, ...options: string[]) => {
    const status = await wine(program, ['/S', ...options], join(CACHE, 'installer.log'));
    if (status !== wanted) throw new Error(`${program} ended with ${status} in place of ${wanted}`);
  };
  rmSync(INSTALLED, { recursive: true, force: true });
  await expectStatus(0, setup);
  const shortcut = `C:\\users\\${userInfo().username}\\${MENU}\\${PRODUCT.name}.lnk`;
  await wine('start', [shortcut], join(CACHE, 'installer.log'));
  await until('the application starts from the menu', () => existsSync(join(main, 'runs')));
  await expectStatus(2, setup);
  // In its own place, where it tells how it ends.
  await expectStatus(2, uninstaller, `_?=Z:${INSTALLED.replaceAll('/', '\\')}`);
  writeFileSync(join(main, 'ends'), '');
  await expectStatus(0, setup);
  if (existsSync(join(main, 'runs'))) throw new Error('An update leaves files of the former application');
  await expectStatus(0, uninstaller);
  await until('the application is removed', () => !existsSync(INSTALLED));
  const left = readdirSync(join(USER, 'Roaming/Microsoft/Windows/Start Menu/Programs'));
  if (left.includes(`${PRODUCT.name}.lnk`)) throw new Error("The menu's entry stays without its application");
}
