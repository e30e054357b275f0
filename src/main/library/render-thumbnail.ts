import { readFile, stat } from 'node:fs/promises';
import sharp from 'sharp';
import { MIB } from '#shared/byte-units';
import { isCameraFile, openPhoto } from '../editor/decode/photo-codec';
import { rawPreviewJpeg } from '../editor/decode/raw-embedded-preview';

/** Several are made at once. */
const MAX_IN_MEMORY = 64 * MIB;

/** Upright, in sRGB, its long edge at most as asked. */
export async function renderThumbnail(
  sourcePath: string,
  longEdge: number,
  quality: number,
): Promise<Uint8Array> {
  const photo = (await isCameraFile(sourcePath))
    ? sharp(await rawPreviewJpeg(sourcePath, longEdge))
    : await openPhoto(sourcePath, readWhole);
  return photo
    .autoOrient()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality })
    .toBuffer();
}

/** While the codec library waits for a file of a drive that has fallen silent, it reads no other one. */
async function readWhole(path: string): Promise<string | Buffer> {
  return (await stat(path)).size > MAX_IN_MEMORY ? path : readFile(path);
}
