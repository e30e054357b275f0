import type { LibraryPhoto } from './library-types';

/**
 * How a long list has changed: runs of photos that stayed as they were, told by the place of the first in the old
 * list and their number, and between them the photos that are new or different.
 */
export type PhotoListChange = (LibraryPhoto | [from: number, count: number])[];

export function describeListChange(
  before: readonly LibraryPhoto[],
  after: readonly LibraryPhoto[],
): PhotoListChange {
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const change: PhotoListChange = [];
  let run: [from: number, count: number] = [-1, 0];
  for (const photo of after) {
    const place = places.get(photo.id);
    if (place === undefined || !isSamePhoto(before[place], photo)) change.push(photo);
    else if (change.at(-1) === run && place === run[0] + run[1]) run[1]++;
    else change.push((run = [place, 1]));
  }
  return change;
}

export function applyListChange(before: readonly LibraryPhoto[], change: PhotoListChange): LibraryPhoto[] {
  return change.flatMap((part) => (Array.isArray(part) ? before.slice(part[0], part[0] + part[1]) : part));
}

export function isSamePhoto(one: LibraryPhoto, other: LibraryPhoto): boolean {
  return (
    one === other ||
    (one.id === other.id &&
      one.path === other.path &&
      one.size === other.size &&
      one.mtimeMs === other.mtimeMs &&
      one.missing === other.missing)
  );
}

/** The same in two processes that hold the same list. */
export function fingerprintOfList(photos: readonly LibraryPhoto[]): string {
  let hash = 0;
  const add = (number: number) => (hash = (Math.imul(hash, 31) + number) | 0);
  for (const { id, path, size, mtimeMs, missing } of photos) {
    // Ids are random: their ends tell them apart.
    const end = String(id).slice(-8);
    for (let i = 0; i < end.length; i++) add(end.charCodeAt(i));
    add(path.length);
    add(size);
    add(mtimeMs);
    add(missing ? 1 : 0);
  }
  return `${photos.length} ${hash}`;
}
