import { photoNameKey } from '#shared/album-photo-names';
import { fileNameOf } from '#shared/photo-files';
import { loadStoredRecord, storeRecord } from '../../lib/stored-value';

export interface SentPhoto {
  path: string;
  size?: number;
  mtimeMs?: number;
}

const STORAGE_KEY = 'pellux-studio.names-in-albums.v1';

/** By album and name: whose it is. */
let owners: Record<string, { path: string; version: string }> | undefined;

/** A folder may be renamed, and another program may write into a file, but hardly both between two uploads. */
const versionOf = ({ size, mtimeMs }: SentPhoto) => (size ? `${size} ${mtimeMs}` : '');

/**
 * Two cameras may name their photos alike, and a photo takes the place of the one with its name in the album. Each
 * therefore keeps the name that it got there first, whatever comes to its project or leaves it.
 */
export function nameInAlbum(albumId: number, photos: readonly SentPhoto[]): string[] {
  owners ??= loadStoredRecord(STORAGE_KEY, '[album] failed to load the names of sent photos');
  const known = owners;
  const changed: string[] = [];
  const names = photos.map((photo) => {
    const [own, version] = [fileNameOf(photo.path), versionOf(photo)];
    for (let number = 1; ; number++) {
      const name = number === 1 ? own : own.replace(/(\.[^.]*)?$/, `-${number}$1`);
      const key = `${albumId}/${photoNameKey(name)}`;
      const owner = known[key];
      if (owner && owner.path !== photo.path && (!version || owner.version !== version)) continue;
      known[key] = { path: photo.path, version };
      changed.push(key);
      return name;
    }
  });
  storeRecord(STORAGE_KEY, '[album] failed to store the names of sent photos', () => known, changed);
  return names;
}
