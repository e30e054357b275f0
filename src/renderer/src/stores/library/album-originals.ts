import { photoNameKey } from '#shared/album-photo-names';
import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { isInPlace, originalNameOf, type AlbumHere } from '../../utils/names-in-album';
import { asFound, isInFolder } from './merge';

/** Null for a project that isn't an album's. */
export const albumOf = (project?: ProjectRecord | null): AlbumHere | null =>
  project?.kind === 'cloud' && project.cloudAlbumId !== undefined
    ? { albumId: project.cloudAlbumId, folder: project.path }
    : null;

/**
 * An original that is downloaded again, such as into another folder, takes the place of the photo that the project has
 * of it: else the same photo would stand there twice, once without its marks and edit. A photo that has lost its file
 * is content with any copy, which becomes a photo of its own once the original is back: whichever comes first, the list
 * ends up the same. The project forgets the other files that were in their places.
 */
export function followOriginals(
  project: ProjectRecord | null | undefined,
  known: readonly LibraryPhoto[],
  found: readonly LibraryPhoto[],
): readonly LibraryPhoto[] {
  const album = albumOf(project);
  if (!project || !album) return known;
  const places = new Set(known.map(({ path }) => path));
  const arrived = found.filter(({ path }) => !places.has(path));
  if (arrived.length === 0) return known;
  const photoOf = new Map<string, LibraryPhoto>();
  for (const photo of known) {
    const name = originalNameOf(album, photo);
    if (name) photoOf.set(photoNameKey(name), photo);
  }
  const files = new Map<LibraryPhoto, LibraryPhoto>();
  for (const file of arrived) {
    const photo = photoOf.get(photoNameKey(file.name));
    if (photo && (isInPlace(album, file) || (photo.missing && !files.has(photo)))) files.set(photo, file);
  }
  if (files.size === 0) return known;
  const isInside = ({ path }: LibraryPhoto) => isInFolder(path, album.folder);
  const left = [...files.keys()].filter((photo) => !photo.missing);
  const standIns = new Set(project.standInPaths);
  const copies = left.filter(({ path }) => standIns.delete(path));
  for (const file of files.values()) if (!isInside(file)) standIns.add(file.path);
  project.standInPaths = [...standIns];
  const others = left.filter((photo) => isInside(photo) && !copies.includes(photo));
  if (others.length > 0) {
    project.removedPaths = [...(project.removedPaths ?? []), ...others.map(({ path }) => path)];
  }
  return [
    ...known.map((photo) => (files.has(photo) ? asFound(files.get(photo)!, photo.id) : photo)),
    ...copies.map((photo) => asFound(photo, crypto.randomUUID())),
  ];
}
