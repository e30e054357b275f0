import { open } from 'node:fs/promises';
import sharp, { type Sharp } from 'sharp';
import { isRawFile } from '#shared/photo-files';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import type { Size } from '#shared/rect';
import { framePicture, heifSize, readHeif } from '#pellux-native';
import { needMemory } from '../../free-memory';
import { SIGNATURE_BYTES, sniffImageKindFromBytes, type ImageKind } from '../../library/image-sniff';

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

/** Goes by the content, so that a wrongly named photo opens, and nothing but a photo does. */
export async function openPhoto(sourcePath: string): Promise<Sharp> {
  const kind = await imageKindOf(sourcePath);
  if (!kind) throw new Error('unsupported format');
  // The codec library comes without the decoder that most HEIF photos need.
  return sharp(kind === 'heic' ? await readHeif(sourcePath) : sourcePath, CODEC_OPTIONS);
}

/** Upright and in full, without decoding it. */
export async function sizeOfPhoto(sourcePath: string): Promise<Size> {
  if ((await imageKindOf(sourcePath)) === 'heic') return heifSize(sourcePath);
  const { width, height } = (await (await openPhoto(sourcePath)).metadata()).autoOrient;
  return { width, height };
}

export const openJpeg = (jpeg: Buffer): Sharp => sharp(jpeg, CODEC_OPTIONS);

/** Undefined for what the codec library doesn't read; most RAW files count as TIFF. */
export async function imageKindOf(sourcePath: string): Promise<ImageKind | undefined> {
  const file = await open(sourcePath);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SIGNATURE_BYTES), 0, SIGNATURE_BYTES, 0);
    return sniffImageKindFromBytes(buffer.subarray(0, bytesRead));
  } finally {
    await file.close();
  }
}

/** A photo with a RAW file's name stays a photo. */
export async function isCameraFile(sourcePath: string): Promise<boolean> {
  if (!isRawFile(sourcePath)) return false;
  const kind = await imageKindOf(sourcePath);
  return kind === undefined || kind === 'tif';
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
  // They go to another process, where they are once more.
  if (!shrinks && !region) await needMemory(2 * 3 * (deep ? 2 : 1) * size.width * size.height);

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

  const asSamples = (data: Buffer) =>
    deep ? new Uint16Array(data.buffer, data.byteOffset, data.length / 2) : data;

  let read;
  if (shrinks && hasAlpha) {
    // Scaled together with its alpha, a picture would lose the colours of what is transparent.
    const { data, info } = await toSamples(picture);
    const { width, height } = info;
    read = await toSamples(shrink(sharp(asSamples(data), { raw: { width, height, channels: 3 } })));
  } else {
    read = await toSamples(shrinks ? shrink(picture) : picture);
  }

  const { data, info } = read;
  return { width: info.width, height: info.height, samples: asSamples(data), source: size };
}
