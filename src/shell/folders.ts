import { readFileSync } from 'node:fs';
import { chmod, mkdir } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShellFolders } from './port';
import { windowsUserFolders } from './windows-folders';

export function findFolders(name: string): ShellFolders {
  const home = homedir();
  const temp = tmpdir();
  const own = process.env.PELLUX_DATA_DIR;
  return {
    temp,
    pictures: join(home, 'Pictures'),
    downloads: join(home, 'Downloads'),
    ...(process.platform === 'win32' ? windowsUserFolders(temp) : linuxUserFolders(home)),
    ...(own && { pictures: join(own, 'Pictures') }),
    ...applicationFolders(name),
  };
}

/** `PELLUX_DATA_DIR` moves all the application keeps into one folder; tests and second profiles use it. */
export function applicationFolders(name: string): Pick<ShellFolders, 'data' | 'cache'> {
  const home = homedir();
  const { env } = process;
  const own = env.PELLUX_DATA_DIR;
  if (own) return { data: own, cache: join(own, 'cache') };
  if (process.platform === 'darwin') {
    const library = join(home, 'Library');
    return { data: join(library, 'Application Support', name), cache: join(library, 'Caches', name) };
  }
  if (process.platform === 'win32') {
    const roaming = env.APPDATA ?? join(home, 'AppData', 'Roaming');
    const local = env.LOCALAPPDATA ?? join(home, 'AppData', 'Local');
    return { data: join(roaming, name), cache: join(local, name, 'cache') };
  }
  return {
    data: join(env.XDG_DATA_HOME || join(home, '.local', 'share'), name),
    cache: join(env.XDG_CACHE_HOME || join(home, '.cache'), name),
  };
}

/** What lies there tells of the user and of everyone on the photos: no other user of the machine may look in. */
export async function keepToUser(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // One of an earlier version is open to all. Another's folder, or a drive that knows no rights, serves as it is.
  await chmod(folder, 0o700).catch((error) =>
    console.error('[shell] the folder stays open to others:', error),
  );
}

/** Linux desktops name the user's folders in the user's language. */
function linuxUserFolders(home: string): Partial<ShellFolders> {
  const config = process.env.XDG_CONFIG_HOME || join(home, '.config');
  let text = '';
  try {
    text = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
  } catch {
    return {};
  }
  const find = (kind: string) =>
    text.match(new RegExp(`^XDG_${kind}_DIR="(.+)"`, 'm'))?.[1].replace('$HOME', home);
  const [pictures, downloads] = [find('PICTURES'), find('DOWNLOAD')];
  return { ...(pictures && { pictures }), ...(downloads && { downloads }) };
}
