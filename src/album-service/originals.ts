/*
 * Moves photos between an album and the machines that retouch them: a machine lists and fetches
 * the originals that wait for it, confirms what it has saved, and sends finished photos back into
 * the same records. Machines speak of photos by name, so `wholeName` gives a record its name on
 * the asking machine, and `recordFinder` turns such a name back into the record. Saved originals,
 * presence and marks lie in the database, whose triggers count up a record's `change`. Clients
 * hand that stamp back to read only what is new, and an upload uses it to notice a photo that
 * another machine has sent.
 */
import { localOriginalName, photoNameKey, recordIdOf } from '#shared/album-photo-names';
import type { PhotoMetaItem } from '#shared/cloud-link-types';
import type { AlbumRow } from './album-record';
import type { ServiceDatabase } from './database';
import { Refusal } from './refusal';
import type { RequestWork, UserCall } from './requests';
import type { Service } from './service';

/** Longer than any file's: a pack could not be written with it. */
const MAX_NAME_LENGTH = 300;

/** Each machine tells itself at least this often. */
const PRESENT_MS = 90_000;

/** Of a record, for the machine `@deviceId`: it neither told to have the original, nor was it sent back finished. */
export const WAITS_FOR_DEVICE = `original_key IS NOT NULL AND finished_key IS NULL AND NOT EXISTS
  (SELECT 1 FROM saved_originals WHERE record_id = records.id AND device_id = @deviceId)`;

/**
 * A row as SQLite gives it: `rejected` and `hidden` are 0 or 1, times are in milliseconds.
 * `finished_on` may be null beside a finished photo, when its device isn't known, and
 * `finished_change` stays 0 until a finished photo comes.
 */
interface RecordRow {
  id: number;
  album_id: number;
  category_id: number | null;
  file_name: string;
  original_key: string | null;
  original_size: number;
  finished_key: string | null;
  finished_by: number | null;
  finished_at: number | null;
  finished_on: string | null;
  finished_change: number;
  rejected: number;
  hidden: number;
  created_at: number;
}

export type Machine = Pick<UserCall, 'userId' | 'deviceId'>;

/**
 * Under which all machines speak of the photo. One whose original never was in the album goes without its number to
 * the machine that has it: others, also of the same user, may have photos of that name, too.
 */
const wholeName = (
  { id, file_name, original_key, finished_by, finished_on }: RecordRow,
  { userId, deviceId }: Machine,
) => {
  // An unknown device counts as the asking one. If user 3 sent a.jpg from device A as record 12,
  // without an original, A reads "a.jpg", while user 3's device B reads `localOriginalName(12,
  // 'a.jpg')`.
  const isOwn = !original_key && finished_by === userId && (finished_on ?? deviceId) === deviceId;
  return isOwn ? file_name : localOriginalName(id, file_name);
};

/** Finds an album's photos by the names that `wholeName` gives them. */
export function recordFinder(database: ServiceDatabase) {
  const numbered = database.prepare<[number, number], RecordRow>(
    'SELECT * FROM records WHERE album_id = ? AND id = ?',
  );
  // With `finished_on` null the comparison is null and `coalesce` makes it 1, so the row is kept:
  // the same rule as `isOwn` in `wholeName`, and the two must change together.
  const withoutOriginal = database.prepare<[number, number, string], RecordRow>(
    `SELECT * FROM records WHERE album_id = ? AND finished_by = ? AND original_key IS NULL
       AND coalesce(finished_on = ?, 1)`,
  );
  // Make a new finder for each request: `own` is read once, at the first name that needs it, and
  // doesn't see rows added later.
  return (albumId: number, machine: Machine) => {
    let own: Map<string, RecordRow> | undefined;
    return (name: string): RecordRow | undefined => {
      const key = photoNameKey(name);
      // Numbers begin above 0, so a name without one finds no record here.
      const record = numbered.get(albumId, recordIdOf(name) ?? 0);
      // The number alone isn't enough, since a machine's own file may happen to carry one. Unless
      // the whole name fits, the search goes on among the machine's own photos.
      if (record && photoNameKey(wholeName(record, machine)) === key) return record;
      own ??= new Map(
        withoutOriginal
          .all(albumId, machine.userId, machine.deviceId)
          .map((each) => [photoNameKey(each.file_name), each]),
      );
      return own.get(key);
    };
  };
}

/** Originals go to the machines, finished photos come back, and marks are set on both. */
export function originalWork(service: Service) {
  const { database, files, albums, now, ticks } = service;
  const findRecords = recordFinder(database);
  const waiting = database.prepare<{ albumId: number; deviceId: string; limit: number }, RecordRow>(
    `SELECT * FROM records WHERE album_id = @albumId AND ${WAITS_FOR_DEVICE} ORDER BY id LIMIT @limit`,
  );
  /** Originals wait only where they are retouched by hand. */
  const waitingIn = ({ id, manual_retouch }: AlbumRow, deviceId: string, limit: number) =>
    manual_retouch ? waiting.all({ albumId: id, deviceId, limit }) : [];
  // Counts machines seen up to 90 000 ms ago: at 90 001 one drops out, and so does a stamp that
  // lies ahead of the present tick.
  const present = database
    .prepare<[number, number], number>(
      `SELECT count(*) FROM presence WHERE album_id = ? AND ? - seen_at BETWEEN 0 AND ${PRESENT_MS}`,
    )
    .pluck();
  // `max` gives null for an album without photos, which `lastChangeIn` turns into 0.
  const lastChange = database
    .prepare<[number], number | null>('SELECT max(change) FROM records WHERE album_id = ?')
    .pluck();
  const lastChangeIn = (albumId: number) => lastChange.get(albumId) ?? 0;

  return {
    listPendingOriginals({ albumId, limit }, { userId, deviceId }) {
      const album = albums.enter(albumId, userId);
      return {
        items: waitingIn(album, deviceId, limit).map(({ id, file_name, original_size }) => ({
          recordId: id,
          fileName: file_name,
          fsId: id,
          size: original_size,
        })),
      };
    },

    downloadOriginal({ recordId }, { userId }) {
      // Only the record tells which album it belongs to, so access is checked after the lookup.
      // Downloading marks nothing as saved: the original waits on until `confirmOriginals`.
      const record = database
        .prepare<[number], RecordRow>('SELECT * FROM records WHERE id = ?')
        .get(Number(recordId));
      if (!record?.original_key) throw new Refusal('相册中没有这张原图', 404);
      albums.enter(record.album_id, userId);
      return { path: files.pathOf(record.original_key)!, name: record.file_name };
    },

    confirmOriginals({ albumId, recordIds }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      // Reading the ids from `records` leaves out those of other albums. A repeated confirmation
      // is ignored, so it doesn't count up the photo's change either.
      const confirm = database.prepare(
        `INSERT OR IGNORE INTO saved_originals (record_id, device_id)
         SELECT id, ? FROM records WHERE id = ? AND album_id = ?`,
      );
      database.transaction(() => recordIds.forEach((id) => confirm.run(deviceId, id, albumId)))();
    },

    // Forgets what this machine has saved, so that its originals without a finished photo are
    // listed as pending again. Other machines' marks stay.
    resetOriginals({ albumId }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      database
        .prepare(
          `DELETE FROM saved_originals
           WHERE device_id = ? AND record_id IN (SELECT id FROM records WHERE album_id = ?)`,
        )
        .run(deviceId, albumId);
    },

    async uploadFinished(
      { albumId, originalFileName, fileName, seenChange = Infinity },
      { userId, deviceId, file },
    ) {
      albums.enter(albumId, userId);
      // Checked before the upload is received, so a refused name leaves no file behind. 300
      // characters pass, 301 don't.
      if (![originalFileName, fileName].every((name) => name && name.length <= MAX_NAME_LENGTH)) {
        throw new Refusal('文件名无效');
      }
      // Received before the lookup, because nothing is awaited from there to the last update: no
      // other request handled by this process can change the record in between.
      const { key, size } = await files.receive(`albums/${albumId}`, file);
      let replaced: string | null | undefined;
      try {
        // Another machine may have sent the same photo meanwhile.
        const record = findRecords(albumId, { userId, deviceId })(originalFileName);
        // If this machine last saw change 40 and another's photo came with 41, the upload is
        // refused; with 41 seen it replaces that photo. Without `seenChange` the comparison is
        // with Infinity and never refuses.
        const isNews = record && record.finished_on !== deviceId && record.finished_change > seenChange;
        if (isNews) throw new Refusal('其他机器已回传这张照片，重试会用本机的成片替换它', 409);
        replaced = record?.finished_key;
        // An unknown name becomes a record without an original. The update below sets its user and
        // device, by which the finder knows it again under its plain name.
        const id =
          record?.id ??
          database
            .prepare('INSERT INTO records (album_id, file_name, created_at) VALUES (?, ?, ?)')
            .run(albumId, originalFileName, now()).lastInsertRowid;
        database
          .prepare(
            `UPDATE records SET finished_key = ?, finished_name = ?, finished_size = ?, finished_at = ?,
               finished_by = ?, finished_on = ? WHERE id = ?`,
          )
          .run(key, fileName, size, now(), userId, deviceId, id);
        // Needs a statement of its own: the trigger counts up `change` only after the update
        // above. `finished_change` isn't among the columns it watches, so this doesn't count
        // again.
        database.prepare('UPDATE records SET finished_change = change WHERE id = ?').run(id);
      } catch (error) {
        // The record wasn't given this file, so it would be left over.
        await files.remove(key);
        throw error;
      }
      // Comes last, so that a failed upload leaves the earlier finished photo in place.
      await files.remove(replaced);
    },

    listFinished({ albumId }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      return database
        .prepare<[number], RecordRow>(
          'SELECT * FROM records WHERE album_id = ? AND finished_key IS NOT NULL ORDER BY finished_at',
        )
        .all(albumId)
        .map((record) => wholeName(record, { userId, deviceId }));
    },

    presenceHeartbeat({ albumId }, { userId, deviceId }) {
      const album = albums.enter(albumId, userId);
      database
        .prepare('INSERT OR REPLACE INTO presence (album_id, device_id, seen_at) VALUES (?, ?, ?)')
        .run(albumId, deviceId, ticks());
      // Lowest number first, so one row is enough. Its milliseconds are cut to whole seconds: 5999
      // becomes 5.
      const [oldest] = waitingIn(album, deviceId, 1);
      return {
        boundMachineCount: present.get(albumId, ticks())!,
        oldestPendingCtime: oldest ? Math.floor(oldest.created_at / 1000) : null,
        lastChange: lastChangeIn(albumId),
      };
    },
    /** The machine works on none of its photos any more. */
    presenceLeave({ albumId }, { deviceId }) {
      // Table names can't be bound as parameters; these two are fixed. Only rows of the calling
      // device go.
      for (const table of ['presence', 'claims']) {
        database.prepare(`DELETE FROM ${table} WHERE album_id = ? AND device_id = ?`).run(albumId, deviceId);
      }
    },

    listPhotoMeta({ albumId, page, pageSize, includeHidden, changedAfter = 0 }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      // Shared by the list and the count, so `total` covers all pages of the same choice. Pages
      // begin at 1: page 3 of 100 skips 200 rows.
      const shown = `album_id = @albumId AND change > @changedAfter ${includeHidden ? '' : 'AND hidden = 0'}`;
      const rows = database
        .prepare<object, RecordRow & { waits: number }>(
          `SELECT *, ${WAITS_FOR_DEVICE} AS waits FROM records WHERE ${shown}
           ORDER BY id LIMIT @pageSize OFFSET @start`,
        )
        .all({ albumId, deviceId, changedAfter, pageSize, start: (page - 1) * pageSize });
      return {
        list: rows.map((row): PhotoMetaItem => ({
          fileName: wholeName(row, { userId, deviceId }),
          ...(row.finished_key ? { status: 'uploaded' } : row.waits && { status: 'cloudPending' }),
          rejected: row.rejected === 1,
          hidden: row.hidden === 1,
          ...(row.finished_on !== null && row.finished_on !== deviceId && { isFromOther: true }),
        })),
        total: database
          .prepare<object, number>(`SELECT count(*) FROM records WHERE ${shown}`)
          .pluck()
          .get({ albumId, changedAfter })!,
        lastChange: lastChangeIn(albumId),
      };
    },

    batchUpdatePhotoMeta({ albumId, fileNames, rejected, hidden }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      const update = database.prepare(
        'UPDATE records SET rejected = coalesce(?, rejected), hidden = coalesce(?, hidden) WHERE id = ?',
      );
      // An omitted mark becomes null, and `coalesce` keeps the stored value; `false` becomes 0 and
      // clears it. Even a mark set to the value it had counts up the photo's change.
      const mark = (value?: boolean) => (value === undefined ? null : Number(value));
      const records = fileNames
        .map(findRecords(albumId, { userId, deviceId }))
        .filter((record) => record !== undefined);
      database.transaction(() => records.forEach(({ id }) => update.run(mark(rejected), mark(hidden), id)))();
      return { updated: records.length };
    },

    listAlbumCategories({ albumId }, { userId }) {
      albums.enter(albumId, userId);
      return database
        .prepare<[number], { id: number; name: string; description: string; is_default: number }>(
          'SELECT * FROM categories WHERE album_id = ? ORDER BY is_default DESC, id',
        )
        .all(albumId)
        .map(({ id, name, description, is_default }) => ({
          id,
          categoryName: name,
          description,
          isDefault: is_default === 1,
        }));
    },
    moveToCategory({ albumId, categoryId, fileNames }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      // Keeps photos from being put into a category of another album.
      const isThere = database.prepare('SELECT 1 FROM categories WHERE id = ? AND album_id = ?');
      if (!isThere.get(categoryId, albumId)) throw new Refusal('分类不存在，请刷新后重试', 404);
      // `IS NOT` also compares null, so a photo without a category is moved, while one already
      // there changes no row. Of five names, one unknown and one already in place, 3 are moved and
      // 2 skipped.
      const move = database.prepare(
        'UPDATE records SET category_id = ? WHERE id = ? AND category_id IS NOT ?',
      );
      const records = fileNames
        .map(findRecords(albumId, { userId, deviceId }))
        .filter((record) => record !== undefined);
      const moved = database.transaction(() =>
        records.reduce((count, { id }) => count + move.run(categoryId, id, categoryId).changes, 0),
      )();
      return { moved, skipped: fileNames.length - moved };
    },
  } satisfies Partial<RequestWork>;
}

/** Copies a photo into the album, as if a guest had sent it. */
export async function addOriginal(
  { database, files, now }: Service,
  albumId: number,
  path: string,
  name: string,
) {
  // The file is copied first, so the record never names one that isn't there yet. Without a
  // finished photo or saved marks, it waits for each machine if the album is retouched by hand.
  const { key, size } = await files.copy(`albums/${albumId}`, path);
  const { lastInsertRowid } = database
    .prepare(
      'INSERT INTO records (album_id, file_name, original_key, original_size, created_at) VALUES (?, ?, ?, ?, ?)',
    )
    .run(albumId, name, key, size, now());
  return Number(lastInsertRowid);
}
