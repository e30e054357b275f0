import sharp from 'sharp';
import { isRawFile } from '#shared/photo-files';

const JPEG_QUALITY = 82;

/** Upright, in sRGB, its long edge at most as asked. The source is read by its content, not by its name. */
export async function renderThumbnail(sourcePath: string, longEdge: number): Promise<Uint8Array> {
  if (isRawFile(sourcePath)) throw new Error('RAW previews are not available');
  // What can be read of a damaged photo is shown.
  return sharp(sourcePath, { failOn: 'none' })
    .rotate()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality: JPEG_QUALITY })
    .toBuffer();
}
