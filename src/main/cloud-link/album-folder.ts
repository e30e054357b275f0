import { join } from 'node:path';

/** Each album keeps a folder of its own, also beside another album of the same name. */
export function defaultAlbumFolder(pictures: string, albumName: string, albumId?: number): string {
  const name = folderName(albumName);
  // A text could lead out of the folder.
  const hasId = albumId && Number.isSafeInteger(albumId);
  return join(pictures, 'Orvane Tavio', hasId ? `${name} (${albumId})` : name);
}

/** What any of the systems takes as the name of a folder. */
function folderName(name: string): string {
  const clean = name
    // eslint-disable-next-line no-control-regex
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 80)
    .replace(/[. ]+$/, '')
    .replace(/^\.+/, '');
  return !clean || /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i.test(clean) ? `相册 ${clean}`.trim() : clean;
}
