import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { finished } from 'node:stream/promises';
import sharp, { type Sharp } from 'sharp';
import { MIB } from '#shared/byte-units';
import { imageKindOf, isCameraFile, openPhoto } from '../editor/decode/photo-codec';
import { rawPreviewJpeg } from '../editor/decode/raw-embedded-preview';

/** Several are made at once. */
const MAX_IN_MEMORY = 64 * MIB;

/** Upright, in sRGB, its long edge at most as asked. Tells when it waits for the photo's drive no more. */
export async function renderThumbnail(
  sourcePath: string,
  longEdge: number,
  quality: number,
  onRead: () => void,
): Promise<Uint8Array> {
  /** While the codec library waits for a file of a drive that has fallen silent, it reads no other one. */
  async function readWhole(path: string): Promise<string | Buffer> {
    if ((await stat(path)).size > MAX_IN_MEMORY) return path;
    const bytes = await readFile(path);
    onRead();
    return bytes;
  }

  /** Decoders that open the file themselves then find it in the system's memory. */
  async function readAhead() {
    await finished(createReadStream(sourcePath, { highWaterMark: MIB }).resume());
    onRead();
  }

  async function open(): Promise<Sharp> {
    if (await isCameraFile(sourcePath)) {
      const jpeg = await rawPreviewJpeg(sourcePath, longEdge, readAhead);
      onRead();
      return sharp(jpeg);
    }
    if ((await imageKindOf(sourcePath)) === 'heic') await readAhead();
    return openPhoto(sourcePath, readWhole);
  }

  const photo = await open();
  return photo
    .autoOrient()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality })
    .toBuffer();
}
