import { realpathSync } from 'node:fs';
import { sep } from 'node:path';

/**
 * The AppImage that this process runs from, if any. One that started this process, such as a terminal, has left its
 * own name in the environment.
 */
export function runningAppImage(env = process.env, program = process.execPath): string | null {
  const { APPIMAGE, APPDIR } = env;
  if (!APPIMAGE || !APPDIR) return null;
  try {
    return program.startsWith(realpathSync(APPDIR) + sep) ? APPIMAGE : null;
  } catch {
    return null;
  }
}
