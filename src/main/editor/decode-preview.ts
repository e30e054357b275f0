import sharp from 'sharp';

export interface DecodedFrame {
  width: number;
  height: number;
  /** Interleaved, sRGB-encoded, 0..1. */
  rgb: Float32Array;
}

/** Upright and in sRGB, its long edge no longer than asked for. */
export async function decodePreviewSource(sourcePath: string, longEdge: number): Promise<DecodedFrame> {
  const { data, info } = await sharp(sourcePath)
    .rotate()
    .resize({ width: longEdge, height: longEdge, fit: 'inside', withoutEnlargement: true })
    .toColourspace('srgb')
    .removeAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer({ resolveWithObject: true });
  const rgb = new Float32Array(data.length);
  for (let i = 0; i < rgb.length; i++) rgb[i] = data[i]! / 255;
  return { width: info.width, height: info.height, rgb };
}
