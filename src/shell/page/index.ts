import { connectToShell } from './connection';
import { leaveBrowserHabits } from './browser-habits';
import { pathForFile, resolvePathsOfFiles } from './files';
import type { ShellSetup } from './messages';
import type { ShellPage } from './port';
import { fetchSchemes } from './schemes';
import { keepStorage } from './storage';

/** The shell wraps the built script in a function that declares this: no global carries it. */
declare const shellSetup: ShellSetup;

const shell = connectToShell(shellSetup.secret);
keepStorage(shellSetup.secret, shell);
fetchSchemes(shellSetup);
resolvePathsOfFiles(shellSetup.secret, shell);
leaveBrowserHabits(shellSetup.mac, shell);
// Without it the browser would not ask before the window closes.
addEventListener('beforeunload', (event) => event.preventDefault());

export const shellPage: ShellPage = {
  settings: shellSetup.settings,
  connection: shell,
  pathForFile,
};
