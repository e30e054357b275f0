import type {
  AlbumDecorationItem,
  DecorationAddPayload,
  DecorationLibraryItem,
  DecorationPlacement,
} from '#shared/album-decoration-types';
import { parseDecorationGeometryV2 } from '#shared/decoration-geometry-v2';
import { rootPlacementOf } from '#shared/decoration-placement';
import type { ServiceDatabase } from './database';
import { receivePicture } from './pictures';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

/** As many as the editors of all clients show. */
const MAX_DECORATIONS = 10;

interface StickerRow {
  id: number;
  name: string;
  image_key: string;
  width: number;
  height: number;
}

interface DecorationRow {
  id: number;
  album_id: number;
  sticker_id: number;
  image_key: string;
  pos_x: number;
  pos_y: number;
  width_ratio: number;
  height_ratio: number;
  rotation: number;
  opacity: number;
  z_index: number;
  variants: string;
  geometry: string | null;
}

const stickerOf = ({ id, name, image_key, width, height }: StickerRow): DecorationLibraryItem => ({
  id,
  name,
  imageUrl: image_key,
  origWidth: width,
  origHeight: height,
});

type Variants = NonNullable<AlbumDecorationItem['variants']>;

function decorationOf(row: DecorationRow): AlbumDecorationItem {
  const variants = JSON.parse(row.variants) as Variants;
  return {
    id: row.id,
    albumId: row.album_id,
    libraryId: row.sticker_id,
    imageUrl: row.image_key,
    imageKey: row.image_key,
    posX: row.pos_x,
    posY: row.pos_y,
    widthRatio: row.width_ratio,
    heightRatio: row.height_ratio,
    rotation: row.rotation,
    opacity: row.opacity,
    zIndex: row.z_index,
    ...(Object.keys(variants).length > 0 && { variants }),
    geometry: parseDecorationGeometryV2(row.geometry),
  };
}

/** In the order in which they are painted. */
export const decorationsOf = (database: ServiceDatabase, albumId: number): AlbumDecorationItem[] =>
  database
    .prepare<[number], DecorationRow>('SELECT * FROM decorations WHERE album_id = ? ORDER BY z_index, id')
    .all(albumId)
    .map(decorationOf);

type Look = DecorationPlacement & Pick<DecorationAddPayload, 'rotation' | 'opacity' | 'zIndex' | 'geometry'>;

/** As the table holds it. Only what other clients, and packs, can draw. */
function columnsOf(look: Look) {
  const { posX, posY, widthRatio, heightRatio, rotation, opacity, zIndex } = look;
  const geometry = parseDecorationGeometryV2(look.geometry);
  const isValid =
    [posX, posY, widthRatio, opacity].every((value) => value >= 0 && value <= 1) &&
    widthRatio > 0 &&
    heightRatio >= 0 &&
    Number.isFinite(rotation) &&
    Number.isSafeInteger(zIndex) &&
    (geometry !== null || look.geometry == null);
  if (!isValid) throw new Refusal('装饰设置无效');
  return {
    pos_x: posX,
    pos_y: posY,
    width_ratio: widthRatio,
    height_ratio: heightRatio,
    rotation,
    opacity,
    z_index: zIndex,
    geometry: geometry && JSON.stringify(geometry),
  };
}

/** Stickers over an album's photos. Each comes from its owner's library, and shares the picture with it. */
export function decorationWork({ database, files, albums }: Service) {
  const library = database.prepare<[number], StickerRow>(
    'SELECT * FROM stickers WHERE user_id = ? ORDER BY id DESC',
  );

  function ownDecoration(id: number, userId: number): DecorationRow {
    const row = database
      .prepare<[number], DecorationRow>('SELECT * FROM decorations WHERE id = ?')
      .get(Number(id));
    if (!row) throw new Refusal('该装饰已被删除', 404);
    albums.own(row.album_id, userId);
    return row;
  }

  return {
    listAlbumDecorations: ({ albumId }, { userId }) =>
      decorationsOf(database, albums.enter(albumId, userId).id),
    listDecorationLibrary: (_, { userId }) => library.all(userId).map(stickerOf),

    async uploadStickerToLibrary({ name }, { userId, file }) {
      const { key, width, height } = await receivePicture(files, `users/${userId}`, file, 'sticker');
      const row = database
        .prepare<unknown[], StickerRow>(
          'INSERT INTO stickers (user_id, name, image_key, width, height) VALUES (?, ?, ?, ?, ?) RETURNING *',
        )
        .get(userId, String(name || file.name).replace(/\.[^.]+$/, ''), key, width, height);
      return stickerOf(row!);
    },

    addDecorationToAlbum({ albumId, libraryId, ...look }, { userId }) {
      const album = albums.own(albumId, userId);
      const sticker = library.all(userId).find(({ id }) => id === libraryId);
      if (!sticker) throw new Refusal('素材库中已没有该素材', 404);
      if (decorationsOf(database, album.id).length >= MAX_DECORATIONS) {
        throw new Refusal(`每个相册最多 ${MAX_DECORATIONS} 个装饰`);
      }
      const row = database
        .prepare<object, DecorationRow>(
          `INSERT INTO decorations (album_id, sticker_id, image_key, pos_x, pos_y, width_ratio, height_ratio,
             rotation, opacity, z_index, geometry)
           VALUES (@album_id, @sticker_id, @image_key, @pos_x, @pos_y, @width_ratio, @height_ratio,
             @rotation, @opacity, @z_index, @geometry) RETURNING *`,
        )
        .get({
          album_id: album.id,
          sticker_id: sticker.id,
          image_key: sticker.image_key,
          ...columnsOf(look),
        });
      return decorationOf(row!);
    },

    updateAlbumDecoration({ decorationId, variantKey, clearVariant, ...look }, { userId }) {
      const row = ownDecoration(decorationId, userId);
      if (!['landscape', 'portrait', 'square'].includes(variantKey)) throw new Refusal('装饰设置无效');
      const columns = columnsOf(look);
      const variants = JSON.parse(row.variants) as Variants;
      if (variantKey !== 'landscape') {
        // The fields are the variant's: the placement of the others stays.
        const { pos_x, pos_y, width_ratio, height_ratio } = row;
        Object.assign(columns, { pos_x, pos_y, width_ratio, height_ratio });
        if (clearVariant === true) delete variants[variantKey];
        else variants[variantKey] = rootPlacementOf(look);
      }
      database
        .prepare(
          `UPDATE decorations SET pos_x = @pos_x, pos_y = @pos_y, width_ratio = @width_ratio,
             height_ratio = @height_ratio, rotation = @rotation, opacity = @opacity, z_index = @z_index,
             geometry = @geometry, variants = @variants WHERE id = @id`,
        )
        .run({ ...columns, variants: JSON.stringify(variants), id: row.id });
    },
    deleteAlbumDecoration({ decorationId }, { userId }) {
      database.prepare('DELETE FROM decorations WHERE id = ?').run(ownDecoration(decorationId, userId).id);
    },
  } satisfies Partial<RequestWork>;
}
