/**
 * Where the built files lie, seen from the folder of the running main module: `main` itself, or its
 * `chunks`. Paths of either kind are understood on any system.
 */

/** In a package the application lies in one of these: an archive, or plain files, which Node needs. */
const ARCHIVE = 'application.pack';
const COMPANION = `${ARCHIVE}.unpacked`;

const isPackage = (name: string) => name === ARCHIVE || name === COMPANION;

function splitPath(path: string) {
  const separator = path.includes('\\') ? '\\' : '/';
  return { names: path.replace(/[\\/]+$/, '').split(/[\\/]/), separator };
}

function fromMainFolder(moduleFolder: string, up: number, ...names: string[]): string {
  const { names: folder, separator } = splitPath(moduleFolder);
  if (folder.at(-1) === 'chunks') folder.pop();
  return [...folder.slice(0, folder.length - up), ...names].join(separator);
}

export const resolvePackagedPreload = (moduleFolder: string) =>
  fromMainFolder(moduleFolder, 1, 'preload', 'index.js');

export const resolvePackagedRenderer = (moduleFolder: string) =>
  fromMainFolder(moduleFolder, 1, 'renderer', 'index.html');

export const resolvePackagedMainSibling = (moduleFolder: string, fileName: string) =>
  fromMainFolder(moduleFolder, 0, fileName);

/** A program of its own, which plain Node runs. */
export const resolvePackagedAlbumService = (moduleFolder: string) =>
  unpackedPath(fromMainFolder(moduleFolder, 1, 'album-service', 'index.js'));

/** What the application asks of the Windows desktop; it lies beside the image engine. */
export const resolveWindowsProgram = (moduleFolder: string) =>
  unpackedPath(fromMainFolder(moduleFolder, 2, 'native', 'build', 'Release', 'desktop.exe'));

/** Whether the application runs from an installed package. */
export const isPackaged = (moduleFolder: string) => splitPath(moduleFolder).names.some(isPackage);

/** The application's `resources`: models, looks, the vision runtime. */
export const resolveApplicationResources = (moduleFolder: string) =>
  unpackedPath(fromMainFolder(moduleFolder, 2, 'resources'));

/** Beside the application: what a package's installer adds. Without a package, the application's `resources`. */
export function resolveInstallationResources(moduleFolder: string): string {
  const { names, separator } = splitPath(moduleFolder);
  const inside = names.findIndex(isPackage);
  return inside < 0 ? resolveApplicationResources(moduleFolder) : names.slice(0, inside).join(separator);
}

/** Plain child processes and the system's library loader can't open files inside the archive. */
export function unpackedPath(path: string): string {
  const { names, separator } = splitPath(path);
  return names.map((name) => (name === ARCHIVE ? COMPANION : name)).join(separator);
}
