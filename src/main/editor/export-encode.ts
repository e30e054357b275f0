import sharp from 'sharp';
import { clamp } from '#shared/clamp';
import { EXPORT_JPEG_CHROMA_SUBSAMPLING, EXPORT_JPEG_PROGRESSIVE } from '#shared/export-jpeg-contract';
import { DOTS_PER_INCH, type ExportImageFormat } from '#shared/export-types';
import type { FullResFrame } from '#shared/pixel-frames';
import { replaceUserFile } from '#shell/replace-file';

export interface EncodeOptions {
  format: ExportImageFormat;
  /** 1..100 */
  quality: number;
}

const MAX_SIDE: Partial<Record<ExportImageFormat, number>> = { jpeg: 65_535, webp: 16_383 };

/** The frame as a file's content: opaque, with the sRGB profile. */
export async function encodeFrame(
  { pixels, width, height }: Pick<FullResFrame, 'pixels' | 'width' | 'height'>,
  options: EncodeOptions,
): Promise<Buffer> {
  const { format } = options;
  const longest = MAX_SIDE[format] ?? Infinity;
  if (Math.max(width, height) > longest) {
    throw new Error(`照片太大：${format.toUpperCase()} 格式的边长不能超过 ${longest} 像素`);
  }
  const quality = clamp(Math.round(options.quality), 1, 100);
  const plain = sharp(pixels, { raw: { width, height, channels: 4 }, limitInputPixels: false }).removeAlpha();
  if (format === 'jpeg') {
    const jpeg = await plain
      .jpeg({
        quality,
        chromaSubsampling: EXPORT_JPEG_CHROMA_SUBSAMPLING,
        progressive: EXPORT_JPEG_PROGRESSIVE,
        // Tables made for the one picture would save 8 % of the file and take ten times as long.
        optimiseCoding: false,
      })
      .toBuffer();
    return Buffer.concat([jpeg.subarray(0, 2), await srgbSegment(), jpeg.subarray(2)]);
  }
  const picture = plain.withIccProfile('srgb');
  switch (format) {
    case 'png':
      return picture.withDensity(DOTS_PER_INCH).png().toBuffer();
    case 'tiff':
      return picture.withDensity(DOTS_PER_INCH).tiff({ quality, compression: 'jpeg' }).toBuffer();
    case 'webp':
      return picture.webp({ quality, effort: 2 }).toBuffer();
  }
}

let segment: Promise<Buffer> | undefined;

/**
 * The colour profile, as it stands behind a JPEG's first marker. Asked for it, the codec library would first convert
 * all pixels to the profile that they are in already, which takes half as long as the encoding.
 */
function srgbSegment(): Promise<Buffer> {
  return (segment ??= sharp({ create: { width: 1, height: 1, channels: 3, background: '#000' } })
    .withIccProfile('srgb')
    .jpeg()
    .toBuffer()
    .then((jpeg) => jpeg.subarray(2, 4 + jpeg.readUInt16BE(4))));
}

/** A file that is there already keeps its content until the new one is complete. */
export async function encodeFrameToFile(frame: FullResFrame, destPath: string, options: EncodeOptions) {
  await replaceUserFile(destPath, await encodeFrame(frame, options));
}
