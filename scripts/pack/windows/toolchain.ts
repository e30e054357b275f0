import { join } from 'node:path';
import { root, run, step } from '../../setup.mjs';
import { CROSS_TOOLS, type Toolchain } from '../cross/engine';

export const mingw: Toolchain = {
  folder: 'scripts/pack/windows/toolchain',
  tools: [['g++-mingw-w64-x86-64-posix', '/usr/bin/x86_64-w64-mingw32-g++-posix'], ...CROSS_TOOLS],
  programs: [desktopProgram],
};

/** Builds the program that speaks for the application on the Windows desktop, and answers its file. */
function desktopProgram(cache: string): string {
  const file = join(root, cache, 'desktop.exe');
  const script = 'scripts/pack/windows/desktop.sh';
  const made = ['native/windows', script, 'build/icon.ico'];
  step('the program for the Windows desktop', `${cache}/.desktop-made-from`, made, () =>
    run('sh', [script, file], { quiet: true }),
  );
  return file;
}
