import type { LibraryPhoto, PhotoIdRemap } from './library-types';

const opaqueForm = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isOpaquePhotoId(id: unknown): id is string {
  return typeof id === 'string' && opaqueForm.test(id);
}

/** Earlier versions named photos so, and their edits still lie under these names. */
export function photoIdForPath(path: string): string {
  return toBase64Url(new TextEncoder().encode(path));
}

export function pathForPhotoId(id: string): string {
  const text = atob(id.replaceAll('-', '+').replaceAll('_', '/'));
  return new TextDecoder().decode(Uint8Array.from(text, (char) => char.charCodeAt(0)));
}

export function isLegacyPathDerivedPhotoId(id: unknown): id is string {
  if (typeof id !== 'string' || !/^[\w-]+$/.test(id) || isOpaquePhotoId(id)) return false;
  try {
    return photoIdForPath(pathForPhotoId(id)) === id;
  } catch {
    return false;
  }
}

/** Without padding, as file names and addresses take it. */
export function toBase64Url(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += String.fromCharCode(byte);
  return btoa(text).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
}

export interface PhotoIdMigration {
  photos: LibraryPhoto[];
  remapped: PhotoIdRemap[];
  changed: boolean;
}

/** Gives every photo an opaque id and every path one photo: the first that has it. */
export function migrateLibraryPhotosToOpaqueIds(
  photos: readonly unknown[],
  newId: () => string,
): PhotoIdMigration {
  const kept = new Map<string, LibraryPhoto>();
  const remapped: PhotoIdRemap[] = [];
  let changed = false;
  for (const entry of photos) {
    const photo = entry as LibraryPhoto | null;
    if (typeof photo !== 'object' || typeof photo?.path !== 'string' || !photo.path) continue;
    if (kept.has(photo.path)) {
      changed = true;
    } else if (isOpaquePhotoId(photo.id)) {
      kept.set(photo.path, photo);
    } else {
      const id = newId();
      remapped.push({ from: photo.id, to: id, path: photo.path });
      kept.set(photo.path, { ...photo, id });
      changed = true;
    }
  }
  return { photos: [...kept.values()], remapped, changed };
}

/** The very same record when there is nothing to move. */
export function remapIdKeyedRecord<T>(
  record: Record<string, T>,
  remaps: readonly PhotoIdRemap[],
): Record<string, T> {
  if (remaps.length === 0) return record;
  const moved = { ...record };
  for (const { from, to } of remaps) {
    if (!Object.hasOwn(moved, from)) continue;
    if (!Object.hasOwn(moved, to)) moved[to] = moved[from];
    delete moved[from];
  }
  return moved;
}

export function remapIdKeyedSet(ids: readonly string[], remaps: readonly PhotoIdRemap[]): string[] {
  if (remaps.length === 0) return [...ids];
  const newIds = new Map(remaps.map(({ from, to }) => [from, to]));
  return [...new Set(ids.map((id) => newIds.get(id) ?? id))];
}
