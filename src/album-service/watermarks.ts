import type { AlbumWatermarkImage } from '#shared/cloud-album-types';
import { receivePicture } from './pictures';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

interface WatermarkRow {
  id: number;
  album_id: number | null;
  name: string;
  image_key: string;
  position: string;
  opacity: number;
  scale: number;
}

const POSITIONS = ['top-left', 'top-right', 'bottom-left', 'bottom-right', 'center'];

/** The picture's key tells that a logo of an album and one of the library are the same. */
const watermarkOf = (row: WatermarkRow): AlbumWatermarkImage => ({
  id: row.id,
  albumId: row.album_id ?? 0,
  name: row.name,
  url: row.image_key,
  ossKey: row.image_key,
  position: row.position,
  opacity: row.opacity,
  scale: row.scale,
});

/** Logos on an album's photos. Each also lies in its owner's library, and so does its picture. */
export function watermarkWork({ database, files, albums }: Service) {
  const ofAlbum = database.prepare<[number], WatermarkRow>(
    'SELECT * FROM watermarks WHERE album_id = ? ORDER BY id',
  );
  const ofUser = database.prepare<[number], WatermarkRow>(
    'SELECT * FROM watermarks WHERE user_id = ? ORDER BY id DESC',
  );
  const find = database.prepare<[number], WatermarkRow>(
    'SELECT * FROM watermarks WHERE id = ? AND album_id IS NOT NULL',
  );
  const add = database.prepare<Omit<WatermarkRow, 'id'> & { user_id: number | null }, WatermarkRow>(
    `INSERT INTO watermarks (album_id, user_id, name, image_key, position, opacity, scale)
     VALUES (@album_id, @user_id, @name, @image_key, @position, @opacity, @scale) RETURNING *`,
  );

  function ownWatermark(id: number, userId: number): WatermarkRow {
    const row = find.get(Number(id));
    if (!row) throw new Refusal('该水印已被删除', 404);
    albums.own(row.album_id!, userId);
    return row;
  }

  return {
    async uploadWatermarkImage({ albumId, position }, { userId, file }) {
      const album = albums.own(albumId, userId);
      const { key } = await receivePicture(files, `users/${userId}`, file);
      const logo = {
        name: file.name.replace(/\.[^.]+$/, ''),
        image_key: key,
        position: POSITIONS.includes(position) ? position : 'center',
        opacity: 1,
        scale: 0.1,
      };
      return database.transaction(() => {
        add.get({ ...logo, album_id: null, user_id: userId });
        return watermarkOf(add.get({ ...logo, album_id: album.id, user_id: null })!);
      })();
    },
    listWatermarkImages: ({ albumId }, { userId }) =>
      ofAlbum.all(albums.enter(albumId, userId).id).map(watermarkOf),
    listUserWatermarkImages: (_, { userId }) => ofUser.all(userId).map(watermarkOf),
    reuseWatermarkImage({ albumId, source }, { userId }) {
      const album = albums.own(albumId, userId);
      const logo = ofUser.all(userId).find((row) => row.image_key === source?.ossKey);
      if (!logo) throw new Refusal('云水印库中已没有该水印', 404);
      const { name, image_key, position, opacity, scale } = logo;
      const copy = { name, image_key, position, opacity, scale };
      return watermarkOf(add.get({ ...copy, album_id: album.id, user_id: null })!);
    },
    updateWatermarkImage({ id, position, opacity, scale }, { userId }) {
      const row = ownWatermark(id, userId);
      const isValid = POSITIONS.includes(position) && opacity > 0 && opacity <= 1 && scale > 0 && scale <= 1;
      if (!isValid) throw new Refusal('水印设置无效');
      database
        .prepare('UPDATE watermarks SET position = ?, opacity = ?, scale = ? WHERE id = ?')
        .run(position, opacity, scale, row.id);
    },
    deleteWatermarkImage({ id }, { userId }) {
      database.prepare('DELETE FROM watermarks WHERE id = ?').run(ownWatermark(id, userId).id);
    },
  } satisfies Partial<RequestWork>;
}
