import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PROGRAM_NAME } from '#shared/build-info';
import { openDesktopShell } from '#shell/index';
import { resolvePackagedRenderer, resolveWindowsProgram } from './packaged-out-path';

/** The window's browser takes longest to start: everything else is loaded meanwhile. */
export async function start() {
  const moduleFolder = dirname(fileURLToPath(import.meta.url));
  const shell = await openDesktopShell({
    name: PROGRAM_NAME,
    title: 'Orvane Tavio',
    page: resolvePackagedRenderer(moduleFolder),
    windowsProgram: resolveWindowsProgram(moduleFolder),
    width: 1440,
    height: 900,
  });
  const { openApplication } = await import('./application');
  await openApplication(shell);
}
