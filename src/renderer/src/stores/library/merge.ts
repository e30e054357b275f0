import type { LibraryPhoto } from '#shared/library-types';
import { compareNames, inNameOrder } from '#shared/photo-files';

/**
 * Known paths take the incoming record under their old id, since marks and edits hang on it; new ones
 * follow at the end.
 */
export function mergePhotosByPath(
  existing: readonly LibraryPhoto[],
  incoming: readonly LibraryPhoto[],
): LibraryPhoto[] {
  const byPath = new Map<string, LibraryPhoto>();
  for (const photo of existing) if (photo.path) byPath.set(photo.path, photo);
  for (const photo of incoming) {
    if (!photo.path) continue;
    const known = byPath.get(photo.path);
    byPath.set(photo.path, known ? asFound(photo, known.id) : photo);
  }
  return [...byPath.values()];
}

/** Name order, until the user has made an order of his own: that one stays, and new photos follow it. */
export function inListOrder(
  photos: readonly LibraryPhoto[],
  before: readonly LibraryPhoto[],
): LibraryPhoto[] {
  const byName = inNameOrder(photos);
  if (before.every(({ name }, index) => index === 0 || compareNames(before[index - 1].name, name) <= 0)) {
    return byName;
  }
  const places = new Map(before.map(({ path }, index) => [path, index]));
  const placeOf = ({ path }: LibraryPhoto) => places.get(path) ?? before.length;
  return byName.sort((a, b) => placeOf(a) - placeOf(b));
}

/** The record of a file that is there, under the id that the list knows it by. */
export function asFound(photo: LibraryPhoto, id = photo.id): LibraryPhoto {
  const { path, name, ext, size, mtimeMs } = photo;
  return { id, path, name, ext, size, mtimeMs };
}

export const asMissing = (photo: LibraryPhoto): LibraryPhoto => ({ ...asFound(photo), missing: true });

/** Exactly the fields that a photo is stored with. */
export const snapshotPhoto = (photo: LibraryPhoto) => (photo.missing ? asMissing(photo) : asFound(photo));
export const snapshotPhotos = (photos: readonly LibraryPhoto[]) => photos.map(snapshotPhoto);

/** The photo that shows when none is chosen. */
export const firstPresent = (photos: readonly LibraryPhoto[]): LibraryPhoto | undefined =>
  photos.find(({ missing }) => !missing) ?? photos[0];

export function isInFolder(path: string, folder: string): boolean {
  if (!path.startsWith(folder)) return false;
  return path.length === folder.length || /[\\/]$/.test(folder) || /[\\/]/.test(path[folder.length]);
}
