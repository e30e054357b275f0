import sharp from 'sharp';
import { readRawPreview, type RawFileFacts } from '#pellux-native';
import { decodeRawSource } from '../decode-raw';
import { quantizeUnitIntervalToU8 } from '../unit-bytes';

export interface RawEmbeddedPreview {
  /** Tells its orientation like any photo does, so that it comes out upright (`autoOrient`). */
  jpeg: Buffer;
  longEdge: number;
  facts: RawFileFacts;
}

/** The JPEG that the camera has put into its RAW file, or null. */
export async function readRawEmbeddedPreview(sourcePath: string): Promise<RawEmbeddedPreview | null> {
  const { jpeg, orientation, facts } = await readRawPreview(sourcePath);
  if (!jpeg) return null;
  try {
    const { width, height } = await sharp(jpeg).metadata();
    // Some cameras turn their JPEG before they store it.
    const isUpright = orientation > 4 && facts.rawWidth > facts.rawHeight && width < height;
    return {
      jpeg: withOrientation(jpeg, isUpright ? 1 : orientation),
      longEdge: Math.max(width, height),
      facts,
    };
  } catch {
    return null;
  }
}

/**
 * A JPEG of a RAW file for small pictures: the camera's own, or a development of the given long edge where that
 * is missing or smaller, which begins with `readAhead`. It tells its orientation like any photo does (`autoOrient`).
 */
export async function rawPreviewJpeg(
  sourcePath: string,
  longEdge: number,
  readAhead = async (): Promise<void> => {},
): Promise<Buffer> {
  const embedded = await readRawEmbeddedPreview(sourcePath);
  if (embedded && embedded.longEdge >= longEdge) return embedded.jpeg;
  await readAhead();
  const { width, height, rgb } = await decodeRawSource(sourcePath, longEdge, 'as_shot', false, 'off', 0, 0);
  return sharp(quantizeUnitIntervalToU8(rgb), { raw: { width, height, channels: 3 } })
    .jpeg({ quality: 90 })
    .toBuffer();
}

const START_OF_SCAN = 0xda;
const APP1 = 0xe1;

/** Puts the orientation in the place of all that the JPEG's own EXIF tells. */
function withOrientation(jpeg: Buffer, orientation: number): Buffer {
  const exif = Buffer.from('ffe1002245786966000049492a0008000000010012010300010000000000000000000000', 'hex');
  exif[28] = orientation;
  const parts = [jpeg.subarray(0, 2), exif];
  let at = 2;
  while (at + 4 <= jpeg.length && jpeg[at] === 0xff && jpeg[at + 1] !== START_OF_SCAN) {
    const end = at + 2 + jpeg.readUInt16BE(at + 2);
    if (jpeg[at + 1] !== APP1) parts.push(jpeg.subarray(at, end));
    at = end;
  }
  return Buffer.concat([...parts, jpeg.subarray(at)]);
}
