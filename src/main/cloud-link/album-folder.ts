import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { cleanName } from '#shared/album-photo-names';
import type { BindAlbumRequest } from '#shared/cloud-link-types';

/** Each album keeps a folder of its own, also beside another album of the same name. */
function defaultAlbumFolder(pictures: string, albumName: string, albumId?: number): string {
  const name = folderName(albumName);
  // A text could lead out of the folder.
  const hasId = albumId && Number.isSafeInteger(albumId);
  return join(pictures, 'Orvane Tavio', hasId ? `${name} (${albumId})` : name);
}

/** What any of the systems takes as the name of a folder. */
function folderName(name: string): string {
  const clean = cleanName(name)
    .slice(0, 80)
    .replace(/[. ]+$/, '')
    .replace(/^\.+/, '');
  return !clean || /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i.test(clean) ? `相册 ${clean}`.trim() : clean;
}

/** Beside the album's own folder, all of whose photos are the project's. */
export const retouchedFolder = (albumFolder: string) => `${albumFolder} 修后图`;

export const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** What systems put into any folder. */
const isClutter = (name: string) => name.startsWith('.') || /^(thumbs\.db|desktop\.ini)$/i.test(name);

function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path);
  // Between two drives, there is none.
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
}

/** `kept` holds the albums' folders by their numbers: an album keeps its own, whatever it is called later. */
export function createAlbumFolders(pictures: string, kept: Record<number, string>) {
  const isKept = (albumId?: number) => albumId !== undefined && Object.hasOwn(kept, albumId);
  const usual = (albumName: string, albumId?: number) =>
    isKept(albumId) ? kept[albumId!] : defaultAlbumFolder(pictures, albumName, albumId);

  /**
   * The one that the user chose, when nothing else lies in it; otherwise one within it, since the album's project takes
   * in all that it finds.
   */
  async function within(chosen: string, albumName: string, albumId: number): Promise<string> {
    const isTaken = Object.entries(kept).some(
      ([id, path]) => Number(id) !== albumId && isWithin(chosen, path),
    );
    if (isTaken) throw new Error('该文件夹已用于另一个相册，请选择其他文件夹');
    const names = await readdir(chosen);
    const isRoot = dirname(chosen) === chosen;
    if (!isRoot && names.every(isClutter)) return chosen;
    return join(chosen, basename(defaultAlbumFolder(pictures, albumName, albumId)));
  }

  return {
    usual,
    /** `isNew`: nothing of the album can lie there, and the folder may have to be made. */
    async choose({ albumId, albumName, downloadDir }: Omit<BindAlbumRequest, 'token'>) {
      const own = usual(albumName, albumId);
      if (downloadDir && downloadDir !== own) {
        return { folder: await within(downloadDir, albumName, albumId), isNew: true };
      }
      // Another one may lie on a drive that is away, and must not be made anew in its place.
      return { folder: own, isNew: isWithin(own, pictures) && !(await isFolder(own)) };
    },
  };
}

/** Where a file of that name lies in the folder. Names come from outside, and must not lead out of it. */
export function fileIn(folder: string, name: string): string {
  const path = join(folder, name);
  if (dirname(path) !== resolve(folder)) throw new Error('文件名无效');
  return path;
}
