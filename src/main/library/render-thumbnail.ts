import sharp from 'sharp';
import { isCameraFile, openPhoto } from '../editor/decode/photo-codec';
import { rawPreviewJpeg } from '../editor/decode/raw-embedded-preview';

/** Upright, in sRGB, its long edge at most as asked. */
export async function renderThumbnail(
  sourcePath: string,
  longEdge: number,
  quality: number,
): Promise<Uint8Array> {
  const photo = (await isCameraFile(sourcePath))
    ? sharp(await rawPreviewJpeg(sourcePath, longEdge))
    : await openPhoto(sourcePath);
  return photo
    .autoOrient()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality })
    .toBuffer();
}
