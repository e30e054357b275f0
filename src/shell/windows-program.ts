import { win32 } from 'node:path';

/** By its whole path: Windows would take one of the same name from the working folder, or from any on the search path. */
export const windowsProgram = (...path: string[]) =>
  win32.join(process.env.SystemRoot ?? 'C:\\Windows', ...path);
