/*
 * Answers the requests that list, open, create, join, trash, restore and purge albums. Deleting
 * takes two steps: trashing sets deleted_at, and a purge later removes the row and then the
 * album's files, either when the owner asks or when its time in the trash is over. Creating goes
 * through the exported addAlbum and then reads the new album back with the listing query, so both
 * answer summaries made the same way.
 */
import { detailsIn, NEW_ALBUM } from '#shared/album-details';
import type { ServiceAlbum } from '#shared/album-service-wire';
import type { NewCloudAlbum } from '#shared/cloud-album-types';
import type { CloudAlbumSummary, DeletedCloudAlbum } from '#shared/cloud-link-types';
import { columnsOf, detailsOf, type AlbumRow } from './album-record';
import { localTimeText } from './local-time';
import { newInvitationCode } from './members';
import { WAITS_FOR_DEVICE } from './originals';
import { typedCode } from './readable-code';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

const DAY_MS = 24 * 60 * 60 * 1000;
/**
 * Serves both the purge and the expiry told to the owner, so the two agree: 30 days end
 * 2,592,000,000 ms after deleted_at.
 */
const RETAIN_DAYS = 30;

/** What the page can show of a photo: RAW files have no picture for it. */
const SHOWN = (key: string) => `substr(${key}, -4) IN ('.jpg', 'jpeg', '.png', 'webp')`;
/**
 * A finished picture wins over an original, and among equals the lowest id. Hidden photos are
 * skipped, and an album with nothing to show gets ''. The subqueries name albums.id, so the outer
 * query must read albums without an alias.
 */
const COVER = `coalesce(
  (SELECT finished_key FROM records WHERE album_id = albums.id AND hidden = 0 AND ${SHOWN('finished_key')}
     ORDER BY id LIMIT 1),
  (SELECT original_key FROM records WHERE album_id = albums.id AND hidden = 0 AND ${SHOWN('original_key')}
     ORDER BY id LIMIT 1),
  '')`;

type SummaryRow = Pick<AlbumRow, 'id' | 'name' | 'owner_id' | 'manual_retouch' | 'ai_retouch'> &
  Pick<AlbumRow, 'invitation_code' | 'activity_end_time'> & {
    cover: string;
    photos: number;
    waiting: number;
  };

/** Albums begin, are joined and listed, and end. */
export function albumWork(service: Service) {
  const { database, files, albums, now } = service;
  // Joined albums are matched by a subquery rather than a join, so an album comes once however
  // many members it has. The photo count includes hidden ones, unlike the cover.
  const list = database.prepare<{ userId: number; deviceId: string }, SummaryRow>(
    `SELECT id, name, owner_id, manual_retouch, ai_retouch, invitation_code, activity_end_time, ${COVER} AS cover,
       (SELECT count(*) FROM records WHERE album_id = albums.id) AS photos,
       (SELECT count(*) FROM records WHERE album_id = albums.id AND ${WAITS_FOR_DEVICE}) AS waiting
     FROM albums
     WHERE deleted_at IS NULL
       AND (owner_id = @userId OR id IN (SELECT album_id FROM members WHERE user_id = @userId))
     ORDER BY id DESC`,
  );
  const summaryOf =
    (userId: number) =>
    (album: SummaryRow): CloudAlbumSummary => ({
      albumId: album.id,
      albumName: album.name,
      coverImage: album.cover,
      // Nobody downloads them to retouch them by hand.
      pendingCount: album.manual_retouch ? album.waiting : 0,
      photoCount: album.photos,
      enableManualRetouch: album.manual_retouch === 1,
      enableAiRetouch: album.ai_retouch === 1,
      invitationCode: album.invitation_code,
      activityEndTime: localTimeText(album.activity_end_time),
      isOwner: album.owner_id === userId,
      ownerUserId: album.owner_id,
    });

  const deleted = database.prepare<[number], { id: number; name: string; cover: string; deleted_at: number }>(
    `SELECT id, name, ${COVER} AS cover, deleted_at FROM albums
     WHERE owner_id = ? AND deleted_at IS NOT NULL ORDER BY deleted_at DESC`,
  );
  /** Its record first: nobody can restore it while its files go. */
  async function purge(albumId: number) {
    database.prepare('DELETE FROM albums WHERE id = ?').run(albumId);
    await files.removePlace(`albums/${albumId}`);
  }
  // Albums outside the trash have a null deleted_at, which the comparison doesn't match, so they
  // are spared. The ids are read in full before the first delete.
  async function purgeExpired() {
    const expired = database
      .prepare<[number], number>('SELECT id FROM albums WHERE deleted_at <= ?')
      .pluck()
      .all(now() - RETAIN_DAYS * DAY_MS);
    for (const albumId of expired) await purge(albumId);
  }
  service.beside(purgeExpired);

  // One refusal covers an unknown album, another user's and one that isn't in the trash. Restoring
  // and purging on request both pass here first, so an album in use must be trashed before its
  // owner can purge it.
  function ownInTrash(albumId: number, userId: number) {
    const isThere = database
      .prepare('SELECT 1 FROM albums WHERE id = ? AND owner_id = ? AND deleted_at IS NOT NULL')
      .get(albumId, userId);
    if (!isThere) throw new Refusal('回收站中没有该相册', 404);
  }

  return {
    listAlbums: ({ scope }, { userId, deviceId }) =>
      list
        .all({ userId, deviceId })
        .filter((album) => scope === 'all' || album.manual_retouch === 1)
        .map(summaryOf(userId)),

    findAlbum: ({ albumId }, { userId }) => detailOf(albums.enter(albumId, userId), userId),

    createAlbum(album, { userId, deviceId }) {
      const albumId = addAlbum(service, userId, album);
      // The find relies on the album having just been inserted with this user as its owner, which
      // the list includes.
      return summaryOf(userId)(list.all({ userId, deviceId }).find(({ id }) => id === albumId)!);
    },

    joinAlbumByInviteCode({ inviteCode }, { userId }) {
      const album = database
        .prepare<[string], AlbumRow>('SELECT * FROM albums WHERE invitation_code = ? AND deleted_at IS NULL')
        .get(typedCode(String(inviteCode)));
      if (!album) throw new Refusal('邀请码无效');
      if (album.owner_id === userId) throw new Refusal('这是您自己的相册');
      // A repeated join is ignored, so the first joined_at stays; changes is then 0 and picks the
      // second message.
      const { changes } = database
        .prepare('INSERT OR IGNORE INTO members (album_id, user_id, joined_at) VALUES (?, ?, ?)')
        .run(album.id, userId, now());
      return { message: changes > 0 ? `已加入「${album.name}」` : `您已在「${album.name}」中` };
    },

    trashCloudAlbum({ albumId }, { userId }) {
      albums.own(albumId, userId);
      database.prepare('UPDATE albums SET deleted_at = ? WHERE id = ?').run(now(), albumId);
    },
    async listDeletedAlbums(_, { userId }) {
      await purgeExpired();
      return deleted.all(userId).map(({ id, name, cover, deleted_at }): DeletedCloudAlbum => ({
        albumId: id,
        albumName: name,
        coverImage: cover,
        deletedAt: new Date(deleted_at).toISOString(),
        expiresAt: new Date(deleted_at + RETAIN_DAYS * DAY_MS).toISOString(),
        retainDays: RETAIN_DAYS,
      }));
    },
    restoreDeletedAlbum({ albumId }, { userId }) {
      ownInTrash(albumId, userId);
      database.prepare('UPDATE albums SET deleted_at = NULL WHERE id = ?').run(albumId);
    },
    purgeDeletedAlbum({ albumId }, { userId }) {
      ownInTrash(albumId, userId);
      return purge(albumId);
    },
  } satisfies Partial<RequestWork>;
}

/**
 * Keys after the spread replace those in it, so the password must stay below it: members get an
 * empty one. updatedAt carries the row's version.
 */
function detailOf(album: AlbumRow, userId: number): ServiceAlbum {
  const details = detailsOf(album);
  return {
    ...details,
    ID: album.id,
    userId: album.owner_id,
    activityStartTime: localTimeText(details.activityStartTime),
    activityEndTime: localTimeText(details.activityEndTime),
    // For whoever can change it.
    password: album.owner_id === userId ? details.password : '',
    updatedAt: album.version,
  };
}

/** Answers its id. Each album begins with a category, in which photos lie until they are moved. */
export function addAlbum({ database, now }: Service, ownerId: number, album: NewCloudAlbum): number {
  const albumName = String(album.albumName ?? '').trim();
  if (!albumName) throw new Refusal('请填写相册名称');
  // Album and category stand or fall together: if the category can't be added, no album without a
  // default one remains.
  return database.transaction(() => {
    const invitationCode = newInvitationCode(database);
    // Later entries win: defaults, then what was sent, then the trimmed name and the fresh code,
    // which a request therefore can't override.
    const details = { ...NEW_ALBUM, ...detailsIn(NEW_ALBUM, album), albumName, invitationCode };
    const row = { owner_id: ownerId, created_at: now(), ...columnsOf(details) };
    const columns = Object.keys(row);
    const { lastInsertRowid } = database
      .prepare(`INSERT INTO albums (${columns.join()}) VALUES (@${columns.join(', @')})`)
      .run(row);
    database
      .prepare('INSERT INTO categories (album_id, name, is_default) VALUES (?, ?, 1)')
      .run(lastInsertRowid, '默认分类');
    return Number(lastInsertRowid);
  })();
}
