import type { DesktopShell } from '../port';
import { linuxDesktop } from './linux';
import { macDesktop } from './macos';
import { windowsDesktop } from './windows';

/** What the system's own programs do for the application. */
export type Desktop = Pick<DesktopShell, 'dialogs' | 'openExternal' | 'showItemInFolder' | 'notify'>;

export function systemDesktop(): Desktop {
  if (process.platform === 'darwin') return macDesktop;
  if (process.platform === 'win32') return windowsDesktop;
  return linuxDesktop();
}
