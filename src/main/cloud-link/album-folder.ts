import { join } from 'node:path';
import { cleanName } from '#shared/album-photo-names';

/** Each album keeps a folder of its own, also beside another album of the same name. */
export function defaultAlbumFolder(pictures: string, albumName: string, albumId?: number): string {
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
