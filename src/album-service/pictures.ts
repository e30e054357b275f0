import { MIB } from '#shared/byte-units';
import type { IncomingFile, Place, ServiceFiles } from './files';
import { loadSharp, READ_OPTIONS } from './load-sharp';
import { Refusal } from './refusal';

const MAX_IMAGE_BYTES = 10 * MIB;

const KINDS = {
  photo: { formats: ['jpeg', 'png'], refusal: '请选择 JPG 或 PNG 图片' },
  sticker: { formats: ['png'], refusal: '请选择 PNG 图片' },
};

/** Keeps what can be shown: a name may lie about its file, and a file may be cut off. */
export async function receivePicture(
  files: ServiceFiles,
  place: Place,
  file: IncomingFile,
  kind: keyof typeof KINDS = 'photo',
) {
  const { key } = await files.receive(place, file, MAX_IMAGE_BYTES);
  const { formats, refusal } = KINDS[kind];
  try {
    const sharp = await loadSharp();
    const picture = sharp(files.pathOf(key)!, READ_OPTIONS);
    const { format, autoOrient } = await picture.metadata().catch(() => {
      throw new Refusal(refusal);
    });
    if (!formats.includes(format)) throw new Refusal(refusal);
    await picture
      .resize(64)
      .toBuffer()
      .catch(() => {
        throw new Refusal('图片已损坏，请换一张');
      });
    return { key, ...autoOrient };
  } catch (error) {
    await files.remove(key);
    throw error;
  }
}
