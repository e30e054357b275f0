import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { cleanName, photoNameKey, recordIdOf } from '#shared/album-photo-names';
import type { BindAlbumRequest } from '#shared/cloud-link-types';
import { mapAtOnce } from '../map-at-once';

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
export const retouchedFolder = (albumFolder: string) => `${albumFolder}${RETOUCHED}`;
const RETOUCHED = ' 修后图';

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

/** By their names on this machine (`photoNameKey`), an album's originals with their sizes, as far as those are known. */
export type OriginalSizes = ReadonlyMap<string, number | undefined>;

/** Of a folder's photos, so many are compared with the album's. */
const COMPARED = 20;
const READ_AT_ONCE = 8;

const numberedNames = async (folder: string) =>
  (await readdir(folder).catch(() => [])).filter((name) => recordIdOf(name) !== null);

async function holdsOriginals(folder: string, sizes: OriginalSizes): Promise<boolean> {
  const names = (await numberedNames(folder)).filter((name) => sizes.has(photoNameKey(name)));
  const compared = names.slice(0, COMPARED);
  // Another service may have given the same numbers to photos of the same names.
  const alike = await mapAtOnce(compared, READ_AT_ONCE, async (name) => {
    const size = sizes.get(photoNameKey(name));
    return size === undefined || (await stat(join(folder, name)).catch(() => null))?.size === size;
  });
  return 2 * alike.filter(Boolean).length > compared.length;
}

/** The folder itself, or one in it, that holds the album's originals, such as after it was moved. */
async function findOriginals(chosen: string, askForSizes: () => Promise<OriginalSizes>) {
  const entries = await readdir(chosen, { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'));
  const candidates = [chosen, ...folders.map(({ name }) => join(chosen, name))];
  const names = await mapAtOnce(candidates, READ_AT_ONCE, numberedNames);
  // Finished photos are called like their originals.
  const possible = candidates.filter((path, index) => names[index].length > 0 && !path.endsWith(RETOUCHED));
  const sizes = possible.length > 0 ? await askForSizes() : new Map();
  for (const folder of possible) if (await holdsOriginals(folder, sizes)) return folder;
  return null;
}

/** `kept` holds the albums' folders by their numbers: an album keeps its own, whatever it is called later. */
export function createAlbumFolders(pictures: string, kept: Record<number, string>) {
  const isKept = (albumId?: number) => albumId !== undefined && Object.hasOwn(kept, albumId);
  const usual = (albumName: string, albumId?: number) =>
    isKept(albumId) ? kept[albumId!] : defaultAlbumFolder(pictures, albumName, albumId);

  const isTaken = (folder: string, albumId: number) =>
    Object.entries(kept).some(([id, path]) => Number(id) !== albumId && isWithin(folder, path));

  /**
   * The one that the user chose, when nothing else lies in it; otherwise one within it, since the album's project takes
   * in all that it finds.
   */
  async function within(chosen: string, albumName: string, albumId: number): Promise<string> {
    const names = await readdir(chosen);
    const isRoot = dirname(chosen) === chosen;
    if (!isRoot && names.every(isClutter)) return chosen;
    return join(chosen, basename(defaultAlbumFolder(pictures, albumName, albumId)));
  }

  return {
    usual,
    /** `isNew`: originals may be missing there, and the folder may have to be made. */
    async choose(
      { albumId, albumName, downloadDir }: Omit<BindAlbumRequest, 'token'>,
      askForSizes: () => Promise<OriginalSizes>,
    ) {
      const own = usual(albumName, albumId);
      if (downloadDir && downloadDir !== own) {
        if (isTaken(downloadDir, albumId)) throw new Error('该文件夹已用于另一个相册，请选择其他文件夹');
        const found = await findOriginals(downloadDir, askForSizes);
        const isFree = found !== null && !isTaken(found, albumId);
        const folder = isFree ? found : await within(downloadDir, albumName, albumId);
        return { folder, isNew: folder !== own };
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
