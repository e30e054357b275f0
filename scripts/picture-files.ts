import sharp from 'sharp';
import type { RgbFrame } from '#shared/pixel-frames';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';

/** Upright, and no larger than that, or than it is. */
export async function loadFloatRgb(path: string | Buffer, longEdge: number): Promise<RgbFrame> {
  const { data, info } = await sharp(path, { failOn: 'none' })
    .rotate()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const rgb = new Float32Array(data).map((value) => value / 255);
  return { rgb, width: info.width, height: info.height };
}

export function pictureOf({ rgb, width, height }: RgbFrame) {
  const pixels = quantizeSrgbF32ToRgba8(rgb, width, height);
  return sharp(pixels, { raw: { width, height, channels: 4 } }).removeAlpha();
}

export const writeJpeg = (path: string, frame: RgbFrame, quality: number) =>
  pictureOf(frame).jpeg({ quality }).toFile(path);
