import { MIB } from '#shared/byte-units';
import { loadSharp, READ_OPTIONS } from './load-sharp';
import { receivePicture } from './pictures';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

const MAX_EDGE = 2048;
const MAX_VIDEO_BYTES = 150 * MIB;

/** Pictures and videos that an album shows beside its photos. */
export function mediaWork({ files, albums }: Service) {
  return {
    async downloadMedia({ key, edge }, { userId }) {
      const path = albums.mayRead(String(key), userId) ? files.pathOf(String(key)) : null;
      const size = Math.min(Math.max(Number(edge) || MAX_EDGE, 16), MAX_EDGE);
      const sharp = await loadSharp();
      try {
        return await sharp(path!, READ_OPTIONS)
          .rotate()
          .resize(size, size, { fit: 'inside', withoutEnlargement: true })
          .toBuffer();
      } catch {
        throw new Refusal('图片不存在或无法显示', 404);
      }
    },

    uploadOssFile: async (_, { userId, file }) => ({
      url: (await receivePicture(files, `users/${userId}`, file)).key,
    }),
    async uploadPrefaceVideo({ albumId }, { userId, file }) {
      albums.own(albumId, userId);
      const { key } = await files.receive(`albums/${albumId}`, file, MAX_VIDEO_BYTES);
      return { key };
    },
  } satisfies Partial<RequestWork>;
}
