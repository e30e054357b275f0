import { MEDIA_COLUMNS } from './album-record';
import type { ServiceDatabase } from './database';
import type { ServiceFiles } from './files';

/** What an upload brought may still wait for the request that puts it into an album. */
const WAITING_MS = 24 * 60 * 60 * 1000;

/** Pictures and videos beside the photos, with the albums that show them. */
export const ALBUM_MEDIA = `
  ${MEDIA_COLUMNS.map((column) => `SELECT id AS album_id, ${column} AS key FROM albums`).join(' UNION ALL ')}
  UNION ALL SELECT album_id, image_key FROM watermarks WHERE album_id IS NOT NULL
  UNION ALL SELECT album_id, image_key FROM decorations`;

/** A new table that names files needs its line here, or they are taken for forgotten ones. */
const ALL_KEYS = `
  SELECT key FROM (${ALBUM_MEDIA})
  UNION ALL SELECT image_key FROM watermarks
  UNION ALL SELECT image_key FROM stickers
  UNION ALL SELECT original_key FROM records
  UNION ALL SELECT finished_key FROM records
  UNION ALL SELECT file_key FROM pack_files
  UNION ALL SELECT small_key FROM pack_files
  UNION ALL SELECT large_key FROM pack_files`;

export function createUseCheck(database: ServiceDatabase): (key: string) => boolean {
  const find = database.prepare<[string]>(`SELECT 1 FROM (${ALL_KEYS}) WHERE key = ?`);
  return (key) => find.get(key) !== undefined;
}

/** Of uploads that ended after their album or account was gone, and of those that nobody put anywhere. */
export async function removeUnusedFiles(database: ServiceDatabase, files: ServiceFiles, now = Date.now()) {
  const keys = new Set(database.prepare<[], string>(ALL_KEYS).pluck().all());
  const isThere = {
    albums: database.prepare('SELECT 1 FROM albums WHERE id = ?'),
    users: database.prepare('SELECT 1 FROM users WHERE id = ?'),
  };
  for (const { place, kind, id } of await files.places()) {
    // Asked one by one: an album may have begun meanwhile.
    if (!isThere[kind].get(id)) await files.removePlace(place);
    else await files.removeFrom(place, now - WAITING_MS, keys);
  }
}
