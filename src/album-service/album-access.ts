import type { ServiceDatabase } from './database';
import { ALBUM_CLOSED_CODE } from '#shared/album-service-wire';
import { Refusal } from './refusal';

/** As the table `albums` holds it. */
export interface AlbumRow {
  id: number;
  owner_id: number;
  name: string;
  activity_start_time: string;
  activity_end_time: string;
  address: string;
  description: string;
  invitation_code: string;
  has_password: number;
  password: string;
  manual_retouch: number;
  ai_retouch: number;
  theme_id: number;
  is_open_screen: number;
  open_screen_image: string;
  has_preface: number;
  preface_media_type: 'image' | 'video';
  preface_image: string;
  preface_video: string;
  has_share_cover: number;
  share_cover_image: string;
  version: number;
}

/** Every request about an album asks here first. */
export interface AlbumAccess {
  /** For its owner and those who joined, while it doesn't lie in the trash. */
  enter(albumId: number, userId: number): AlbumRow;
  /** For its owner alone. */
  own(albumId: number, userId: number): AlbumRow;
}

export function createAlbumAccess(database: ServiceDatabase): AlbumAccess {
  const find = database.prepare<{ albumId: number; userId: number }, AlbumRow>(
    `SELECT * FROM albums WHERE id = @albumId AND deleted_at IS NULL AND (owner_id = @userId
       OR EXISTS (SELECT 1 FROM members WHERE album_id = @albumId AND user_id = @userId))`,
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
  };
}
