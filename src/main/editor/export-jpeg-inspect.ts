// Only callers from outside the application use this module.

import { stat } from 'node:fs/promises';
import sharp from 'sharp';

export interface JpegFacts {
  bytes: number;
  /** Such as "4:4:4". */
  chromaSubsampling: string;
  progressive: boolean;
  hasProfile: boolean;
}

export async function inspectJpegFile(path: string): Promise<JpegFacts> {
  const { chromaSubsampling = '', isProgressive = false, hasProfile } = await sharp(path).metadata();
  return { bytes: (await stat(path)).size, chromaSubsampling, progressive: isProgressive, hasProfile };
}

export async function jpegToRgb(path: string): Promise<{ rgb: Uint8Array; width: number; height: number }> {
  const { data, info } = await sharp(path).raw().toBuffer({ resolveWithObject: true });
  return { rgb: data, width: info.width, height: info.height };
}
