import { photoNameKey, recordIdOf } from '#shared/album-photo-names';
import { fileNameOf } from '#shared/photo-files';
import { loadStoredRecord, storeRecord } from '../lib/stored-value';

export interface SentPhoto {
  path: string;
  id?: string;
  size?: number;
  mtimeMs?: number;
}

export interface AlbumHere {
  albumId: number;
  /** Where its originals lie on this machine. */
  folder: string;
}

interface Owner {
  path: string;
  version: string;
  id?: string;
}

const STORAGE_KEY = 'pellux-studio.names-in-albums.v1';

/** By album and name: whose it is. */
let owners: Record<string, Owner> | undefined;
const known = () =>
  (owners ??= loadStoredRecord<Owner>(STORAGE_KEY, '[album] failed to load the names of sent photos'));

const keyOf = (albumId: number, name: string) => `${albumId}/${photoNameKey(name)}`;

/** A folder may be renamed, and another program may write into a file, but hardly both between two uploads. */
const versionOf = ({ size, mtimeMs }: SentPhoto) => (size ? `${size} ${mtimeMs}` : '');

function isOwner(owner: Owner, photo: SentPhoto): boolean {
  if (owner.version && owner.version === versionOf(photo)) return true;
  // The next memory card has other photos at the same paths.
  return owner.id && photo.id ? owner.id === photo.id : owner.path === photo.path;
}

/** They have their numbers in their names. */
function isOriginal({ folder }: AlbumHere, { path }: SentPhoto): boolean {
  const name = fileNameOf(path);
  return recordIdOf(name) !== null && path.slice(0, -name.length - 1) === folder;
}

/**
 * Two cameras may name their photos alike, and a photo takes the place of the one with its name in the album. Each
 * therefore keeps the name under which it was sent there first, whatever comes to its project or leaves it.
 */
export function nameInAlbum(album: AlbumHere, photo: SentPhoto): string {
  const own = fileNameOf(photo.path);
  if (isOriginal(album, photo)) return own;
  for (let number = 1; ; number++) {
    const name = number === 1 ? own : own.replace(/(\.[^.]*)?$/, `-${number}$1`);
    const owner = known()[keyOf(album.albumId, name)];
    if (!owner || isOwner(owner, photo)) return name;
  }
}

/** For those that are sent now: from here on, the names are theirs. */
export function takeNamesInAlbum(album: AlbumHere, photos: readonly SentPhoto[]): string[] {
  const changed: string[] = [];
  const names = photos.map((photo) => {
    const name = nameInAlbum(album, photo);
    if (isOriginal(album, photo)) return name;
    const key = keyOf(album.albumId, name);
    known()[key] = { path: photo.path, version: versionOf(photo), id: photo.id };
    changed.push(key);
    return name;
  });
  if (changed.length > 0) {
    storeRecord(STORAGE_KEY, '[album] failed to store the names of sent photos', known, changed);
  }
  return names;
}
