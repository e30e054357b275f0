import type { ServiceDatabase } from './database';
import { ALBUM_CLOSED_CODE } from '#shared/album-service-wire';
import { ALBUM_COLUMNS, type AlbumRow } from './album-record';
import { ALBUM_MEDIA } from './file-uses';
import { Refusal } from './refusal';

/** Every request about an album asks here first. */
export interface AlbumAccess {
  /** For its owner and those who joined, while it doesn't lie in the trash. */
  enter(albumId: number, userId: number): AlbumRow;
  /** For its owner alone. */
  own(albumId: number, userId: number): AlbumRow;
  /** A key that somebody kept opens nothing once the album is closed to them. */
  mayRead(key: string, userId: number): boolean;
}

export function createAlbumAccess(database: ServiceDatabase): AlbumAccess {
  const find = database.prepare<{ albumId: number; userId: number }, AlbumRow>(
    `SELECT ${ALBUM_COLUMNS} FROM albums WHERE id = @albumId AND deleted_at IS NULL AND (owner_id = @userId
       OR EXISTS (SELECT 1 FROM members WHERE album_id = @albumId AND user_id = @userId))`,
  );
  // Covers are also shown in the trash, to the owner.
  const findOpen = database.prepare<{ albumId: number; userId: number }>(
    `SELECT 1 FROM albums WHERE id = @albumId AND (owner_id = @userId OR deleted_at IS NULL
       AND EXISTS (SELECT 1 FROM members WHERE album_id = @albumId AND user_id = @userId))`,
  );
  const findShown = database.prepare<{ key: string; ownerId: number; userId: number }>(
    `SELECT 1 FROM albums JOIN members ON members.album_id = id AND user_id = @userId
     WHERE owner_id = @ownerId AND deleted_at IS NULL
       AND EXISTS (SELECT 1 FROM (${ALBUM_MEDIA}) AS media WHERE media.album_id = id AND key = @key)`,
  );
  function enter(albumId: number, userId: number): AlbumRow {
    const album = find.get({ albumId: Number(albumId), userId });
    if (!album) throw new Refusal('相册已删除，或您已不在该相册中', ALBUM_CLOSED_CODE);
    return album;
  }
  return {
    enter,
    own(albumId, userId) {
      const album = enter(albumId, userId);
      if (album.owner_id !== userId) throw new Refusal('只有相册主人可以进行此操作', 403);
      return album;
    },
    mayRead(key, userId) {
      const [kind, folder] = key.split('/');
      const id = Number(folder);
      if (kind === 'albums') return findOpen.get({ albumId: id, userId }) !== undefined;
      if (kind === 'users') {
        return id === userId || findShown.get({ key, ownerId: id, userId }) !== undefined;
      }
      return true;
    },
  };
}
