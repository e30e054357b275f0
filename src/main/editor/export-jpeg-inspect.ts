// Only callers from outside the application use this module.

import { readFile } from 'node:fs/promises';
import sharp from 'sharp';

export interface JpegFacts {
  bytes: number;
  /** Such as "4:4:4". */
  chromaSubsampling: string;
  progressive: boolean;
  hasProfile: boolean;
}

/** Given a path, the codec library would hold the file open, and Windows would let nobody replace it. */
export async function inspectJpegFile(path: string): Promise<JpegFacts> {
  const file = await readFile(path);
  const { chromaSubsampling = '', isProgressive = false, hasProfile } = await sharp(file).metadata();
  return { bytes: file.length, chromaSubsampling, progressive: isProgressive, hasProfile };
}

export async function jpegToRgb(path: string): Promise<{ rgb: Uint8Array; width: number; height: number }> {
  const { data, info } = await sharp(await readFile(path))
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { rgb: data, width: info.width, height: info.height };
}
