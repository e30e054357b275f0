import { MEDIA_COLUMNS } from './album-record';
import { readSetting, type ServiceDatabase } from './database';
import type { FoundPlace, ServiceFiles } from './files';

/** What an upload brought may still wait for the request that puts it into an album. */
const WAITING_MS = 24 * 60 * 60 * 1000;
/** Long enough to find out what is missing. */
const SET_ASIDE_MS = 30 * WAITING_MS;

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

function placeFinder(database: ServiceDatabase) {
  const isThere = {
    albums: database.prepare('SELECT 1 FROM albums WHERE id = ?'),
    users: database.prepare('SELECT 1 FROM users WHERE id = ?'),
  };
  return ({ kind, id }: FoundPlace) => isThere[kind].get(id) !== undefined;
}

/**
 * Folders of albums and accounts of which the database knows nothing, such as one from a backup: before it gives their
 * numbers to others, to whom the photos in them would go. A number that it has given before was deleted since.
 */
export async function setUnknownPlacesAside(
  database: ServiceDatabase,
  files: ServiceFiles,
  now = Date.now(),
) {
  const isThere = placeFinder(database);
  const lastGiven = database
    .prepare<[string], number>('SELECT seq FROM sqlite_sequence WHERE name = ?')
    .pluck();
  const firstGiven = { albums: Number(readSetting(database, 'first_album')), users: 1 };
  for (const found of await files.places()) {
    const { place, kind, id } = found;
    const wasGiven = id >= firstGiven[kind] && id <= (lastGiven.get(kind) ?? 0);
    if (!wasGiven && !isThere(found)) await files.setAside(place, now);
  }
}

/** Of uploads that ended after their album or account was gone, and of those that nobody put anywhere. */
export async function removeUnusedFiles(database: ServiceDatabase, files: ServiceFiles, now = Date.now()) {
  const keys = new Set(database.prepare<[], string>(ALL_KEYS).pluck().all());
  const isThere = placeFinder(database);
  for (const found of await files.places()) {
    // Asked one by one: an album may have begun meanwhile.
    if (!isThere(found)) await files.removePlace(found.place);
    else {
      // A database from a backup doesn't name what came since.
      const old = await files.storedBefore(found.place, now - WAITING_MS);
      for (const key of old) if (!keys.has(key)) await files.setAside(key, now);
    }
  }
  await files.removeSetAside(now - SET_ASIDE_MS);
}
