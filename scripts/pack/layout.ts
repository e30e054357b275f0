import { join } from 'node:path';

/** Holds the application as plain files; the main process knows by this name that it is installed. */
const APPLICATION = 'application.pack.unpacked';

/** The installation's resources folder. */
export const packagedResourcesRoot = (appRoot: string, platform: string) =>
  join(appRoot, platform === 'darwin' ? 'Contents/Resources' : 'resources');

export const applicationFolder = (appRoot: string, platform: string) =>
  join(packagedResourcesRoot(appRoot, platform), APPLICATION);

/** What starts the installed application: its Node, with its main script. */
export function packagedPrograms(appRoot: string, platform: string) {
  const node = platform === 'win32' ? 'node/node.exe' : 'node/bin/node';
  return {
    node: join(packagedResourcesRoot(appRoot, platform), node),
    entry: join(applicationFolder(appRoot, platform), 'out/main/index.js'),
  };
}
