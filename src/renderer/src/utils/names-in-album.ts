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
  /** Of an original: as the album calls it, whatever its file is called by now. */
  original?: string;
}

const STORAGE_KEY = 'pellux-studio.names-in-albums.v1';

/** By album and name: whose it is. */
let owners: Record<string, Owner> | undefined;
const known = () =>
  (owners ??= loadStoredRecord<Owner>(STORAGE_KEY, '[album] failed to load the names of sent photos'));

const keyOf = (albumId: number, name: string) => `${albumId}/${photoNameKey(name)}`;

/** By album and photo, the names of its originals. */
let originals: Map<string, string> | undefined;
const knownOriginals = () =>
  (originals ??= new Map(
    Object.entries(known()).flatMap(([key, { id, original }]) =>
      original ? [[photoKeyOf(parseInt(key, 10), id!), original]] : [],
    ),
  ));
const photoKeyOf = (albumId: number, id: string) => `${albumId}/${id}`;

function storeOwners(changed: readonly string[]) {
  if (changed.length === 0) return;
  storeRecord(STORAGE_KEY, '[album] failed to store the names of sent photos', known, changed);
}

/** A folder may be renamed, and another program may write into a file, but hardly both between two uploads. */
const versionOf = ({ size, mtimeMs }: SentPhoto) => (size ? `${size} ${mtimeMs}` : '');

function isOwner(owner: Owner, photo: SentPhoto): boolean {
  if (owner.version && owner.version === versionOf(photo)) return true;
  // The next memory card has other photos at the same paths.
  return owner.id && photo.id ? owner.id === photo.id : owner.path === photo.path;
}

/** Where it was downloaded to, with its number in its name. */
export function isInPlace({ folder }: AlbumHere, { path }: SentPhoto): boolean {
  const name = fileNameOf(path);
  return recordIdOf(name) !== null && path.slice(0, -name.length - 1) === folder;
}

/** Null when the photo isn't known as an original of the album. */
export function originalNameOf(album: AlbumHere, photo: SentPhoto): string | null {
  const known = photo.id && knownOriginals().get(photoKeyOf(album.albumId, photo.id));
  return known || (isInPlace(album, photo) ? fileNameOf(photo.path) : null);
}

/** From its download on, an original's name belongs to the photo: its file may be renamed or sorted elsewhere. */
export function learnOriginals(album: AlbumHere, photos: readonly SentPhoto[]) {
  const { albumId } = album;
  const changed: string[] = [];
  for (const photo of photos) {
    const { path, id } = photo;
    if (!id || knownOriginals().has(photoKeyOf(albumId, id)) || !isInPlace(album, photo)) continue;
    const original = fileNameOf(path);
    const key = keyOf(albumId, original);
    const before = known()[key]?.id;
    if (before) knownOriginals().delete(photoKeyOf(albumId, before));
    known()[key] = { path, version: versionOf(photo), id, original };
    knownOriginals().set(photoKeyOf(albumId, id), original);
    changed.push(key);
  }
  storeOwners(changed);
}

/**
 * Two cameras may name their photos alike, and a photo takes the place of the one with its name in the album. Each
 * therefore keeps the name under which it was sent there first, whatever comes to its project or leaves it.
 */
export function nameInAlbum(album: AlbumHere, photo: SentPhoto): string {
  const original = originalNameOf(album, photo);
  if (original) return original;
  const own = fileNameOf(photo.path);
  for (let number = 1; ; number++) {
    const name = number === 1 ? own : own.replace(/(\.[^.]*)?$/, `-${number}$1`);
    const owner = known()[keyOf(album.albumId, name)];
    // Whatever bears an original's name is a copy of it.
    if (!owner || owner.original || isOwner(owner, photo)) return name;
  }
}

/**
 * The paths of those among a project's photos that would take the place of another one in the album: copies of an
 * original that the project has itself, or of which it has several copies.
 */
export function copiesOfOriginals(album: AlbumHere, photos: readonly SentPhoto[]): ReadonlySet<string> {
  const held = new Set<string>();
  const others: SentPhoto[] = [];
  for (const photo of photos) {
    const original = originalNameOf(album, photo);
    if (original) held.add(photoNameKey(original));
    else if (recordIdOf(photo.path) !== null) others.push(photo);
  }
  const copies = new Set<string>();
  for (const { path } of others) {
    const name = photoNameKey(fileNameOf(path));
    if (held.has(name)) copies.add(path);
    else if (known()[`${album.albumId}/${name}`]?.original) held.add(name);
  }
  return copies;
}

/** For those that are sent now: from here on, the names are theirs. */
export function takeNamesInAlbum(album: AlbumHere, photos: readonly SentPhoto[]): string[] {
  const changed: string[] = [];
  const names = photos.map((photo) => {
    const name = nameInAlbum(album, photo);
    const key = keyOf(album.albumId, name);
    if (originalNameOf(album, photo) || known()[key]?.original) return name;
    known()[key] = { path: photo.path, version: versionOf(photo), id: photo.id };
    changed.push(key);
    return name;
  });
  storeOwners(changed);
  return names;
}
