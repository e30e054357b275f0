import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PROGRAM_NAME } from '#shared/build-info';
import { openDesktopShell } from '#shell/index';
import { resolvePackagedRenderer } from './packaged-out-path';

/** The window's browser takes longest to start: everything else is loaded meanwhile. */
export async function start() {
  const shell = await openDesktopShell({
    name: PROGRAM_NAME,
    title: 'Orvane Tavio',
    page: resolvePackagedRenderer(dirname(fileURLToPath(import.meta.url))),
    width: 1440,
    height: 900,
  });
  const { openApplication } = await import('./application');
  await openApplication(shell);
}
