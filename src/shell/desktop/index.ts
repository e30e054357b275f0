import type { DesktopShell } from '../port';
import { linuxDesktop } from './linux';
import { macDesktop } from './macos';
import { windowsDesktop } from './windows';

/** What the system's own programs do for the application. */
export interface Desktop extends Pick<
  DesktopShell,
  'dialogs' | 'openExternal' | 'showItemInFolder' | 'notify'
> {
  /** Makes the browser's window the application's own for the system, where it doesn't take it for that by itself. */
  adoptWindow?(browser: number): void;
}

export function systemDesktop(windowsProgram: string): Desktop {
  if (process.platform === 'darwin') return macDesktop;
  if (process.platform === 'win32') return windowsDesktop(windowsProgram);
  return linuxDesktop();
}
