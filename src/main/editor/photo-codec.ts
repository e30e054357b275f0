import { open } from 'node:fs/promises';
import sharp, { type Sharp } from 'sharp';
import type { Size } from '#shared/displayed-frame';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { framePicture, heifSize, readHeif } from '#pellux-native';

// The codec library remembers pictures by path, and would answer the old one for a file that has changed.
sharp.cache(false);

export interface Pixels {
  width: number;
  height: number;
  /** Interleaved, sRGB-encoded, 0..1. */
  rgb: Float32Array;
}

/** The same as the codec library reads them: the whole range of the integers means 0 to 1. */
export interface Samples {
  width: number;
  height: number;
  samples: Uint8Array | Uint16Array | Float32Array;
}

/** Some cameras end their JPEGs with stray bytes, so warnings alone don't fail a photo; missing data does. */
const CODEC_OPTIONS = { failOn: 'error' } as const;

type PhotoFormat = 'jpeg' | 'png' | 'tiff' | 'webp' | 'avif' | 'heif';

/** Goes by the content, so that a wrongly named photo opens, and nothing but a photo does. */
export async function openPhoto(sourcePath: string): Promise<Sharp> {
  const format = await photoFormatOf(sourcePath);
  if (!format) throw new Error('unsupported format');
  // The codec library comes without the decoder that most HEIF photos need.
  return sharp(format === 'heif' ? await readHeif(sourcePath) : sourcePath, CODEC_OPTIONS);
}

/** Upright and in full, without decoding it. */
export async function sizeOfPhoto(sourcePath: string): Promise<{ width: number; height: number }> {
  if ((await photoFormatOf(sourcePath)) === 'heif') return heifSize(sourcePath);
  const { width, height } = (await (await openPhoto(sourcePath)).metadata()).autoOrient;
  return { width, height };
}

export const openJpeg = (jpeg: Buffer): Sharp => sharp(jpeg, CODEC_OPTIONS);

/** Null for what the codec library doesn't read, RAW files among them. */
export async function photoFormatOf(sourcePath: string): Promise<PhotoFormat | null> {
  const head = (await readHead(sourcePath)).toString('latin1');
  if (head.startsWith('\xff\xd8\xff')) return 'jpeg';
  if (head.startsWith('\x89PNG')) return 'png';
  if (/^(II[*+]\0|MM\0[*+])/.test(head)) return 'tiff';
  if (/^RIFF.{4}WEBP/s.test(head)) return 'webp';
  if (/^.{4}ftypavi[fs]/s.test(head)) return 'avif';
  if (/^.{4}ftyp(mif1|msf1|he[iv][cxms])/s.test(head)) return 'heif';
  return null;
}

async function readHead(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

interface ReadOptions {
  longEdge?: number;
  region?: PixelRect;
}

export async function readPixels(photo: Sharp, options?: ReadOptions): Promise<Pixels> {
  const read = await readSamples(photo, options);
  return { width: read.width, height: read.height, rgb: await floatsOf(read) };
}

export const floatsOf = async ({ samples, width, height }: Samples): Promise<Float32Array> =>
  samples instanceof Float32Array ? samples : framePicture(samples, width, height);

/** Upright, in sRGB, without alpha; the whole picture or a part of it, scaled down to the long edge. */
export async function readSamples(
  photo: Sharp,
  { longEdge = Infinity, region }: ReadOptions = {},
): Promise<Samples & { source: Size }> {
  const { autoOrient: size, hasAlpha, depth } = await photo.metadata();
  const deep = depth !== 'uchar';
  const shrinks = Math.max(size.width, size.height) > longEdge;

  let picture = photo.clone().autoOrient();
  if (region) {
    const { x, y, width, height } = region;
    picture = picture.extract({ left: x, top: y, width, height });
  }
  const toSamples = (image: Sharp) =>
    image
      .toColourspace(deep ? 'rgb16' : 'srgb')
      .removeAlpha()
      .raw({ depth: deep ? 'ushort' : 'uchar' })
      .toBuffer({ resolveWithObject: true });
  const shrink = (image: Sharp) =>
    image.resize({ width: longEdge, height: longEdge, fit: 'inside', kernel: 'cubic' });

  let read;
  if (shrinks && hasAlpha) {
    // Scaled together with its alpha, a picture would lose the colours of what is transparent.
    const { data, info } = await toSamples(picture);
    const { width, height } = info;
    read = await toSamples(shrink(sharp(data, { raw: { width, height, channels: 3 } })));
  } else {
    read = await toSamples(shrinks ? shrink(picture) : picture);
  }

  const { data, info } = read;
  const samples = deep ? new Uint16Array(data.buffer, data.byteOffset, data.length / 2) : data;
  return { width: info.width, height: info.height, samples, source: size };
}
