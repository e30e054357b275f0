import { crc32 } from 'node:zlib';
import { DOTS_PER_INCH, type ExportImageFormat } from '#shared/export-types';
import type { Size } from '#shared/rect';
import { EXIF_DIRECTORY, type CaptureData } from '../decode/capture-data';
import { longEntry, writeDirectory, type ExifEntry } from '../decode/exif-directories';

const short = (tag: number, value: number): ExifEntry => ({
  tag,
  type: 3,
  count: 1,
  value: Buffer.from([value, 0]),
});
/** The pixels are turned already. */
const UPRIGHT = short(0x0112, 1);
const SRGB = short(0xa001, 1);
const dotsPerInch = (tag: number): ExifEntry => ({
  tag,
  type: 5,
  count: 1,
  value: Buffer.concat([longEntry(tag, DOTS_PER_INCH).value, longEntry(tag, 1).value]),
});
/** Across, down, and in inches. */
const DENSITY = [dotsPerInch(0x011a), dotsPerInch(0x011b), short(0x0128, 2)];
const EXIF_VERSION: ExifEntry = { tag: 0x9000, type: 7, count: 4, value: Buffer.from('0232') };

/** An exported file's content with its density, and what is known of the photo's origin. */
export function embedCaptureData(
  file: Buffer,
  format: ExportImageFormat,
  size: Size,
  data: CaptureData,
): Buffer {
  if (format === 'tiff') return intoTiff(file, size, data);
  const { bytes, main } = directories(data, size, 8);
  const header = Buffer.from('49492a0000000000', 'hex');
  header.writeUInt32LE(main, 4);
  return INTO[format](file, Buffer.concat([header, bytes]));
}

/** To stand at this position, `main` being that of the directory that leads to the others. */
function directories({ main, exif }: CaptureData, size: Size, position: number, own = DENSITY) {
  const picture = [EXIF_VERSION, SRGB, longEntry(0xa002, size.width), longEntry(0xa003, size.height)];
  const below = writeDirectory([...exif, ...picture], position);
  const end = position + below.length;
  const first = writeDirectory([...own, UPRIGHT, ...main, longEntry(EXIF_DIRECTORY, position)], end);
  return { bytes: Buffer.concat([below, first]), main: end };
}

const INTO: Record<Exclude<ExportImageFormat, 'tiff'>, (file: Buffer, exif: Buffer) => Buffer> = {
  jpeg(file, exif) {
    // Behind the segment that makes it a JFIF file.
    const at = file[3] === 0xe0 ? 4 + file.readUInt16BE(4) : 2;
    const marker = Buffer.from('ffe10000457869660000', 'hex');
    marker.writeUInt16BE(8 + exif.length, 2);
    return Buffer.concat([file.subarray(0, at), marker, exif, file.subarray(at)]);
  },
  png(file, exif) {
    // In the place of the codec library's own.
    const start = file.indexOf('eXIf') - 4;
    const end = start + 12 + file.readUInt32BE(start);
    const chunk = Buffer.concat([Buffer.alloc(4), Buffer.from('eXIf'), exif, Buffer.alloc(4)]);
    chunk.writeUInt32BE(exif.length);
    chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), chunk.length - 4);
    return Buffer.concat([file.subarray(0, start), chunk, file.subarray(end)]);
  },
  webp(file, exif) {
    const chunk = Buffer.from('EXIF\0\0\0\0');
    chunk.writeUInt32LE(exif.length, 4);
    const whole = Buffer.concat([file, chunk, exif, Buffer.alloc(exif.length % 2)]);
    whole.writeUInt32LE(whole.length - 8, 4);
    // With a colour profile, the file begins with a list of what it holds.
    whole[20] |= 0x08;
    return whole;
  },
};

/** The file's own first directory is written anew at its end; what it points to stays where it is. */
function intoTiff(file: Buffer, size: Size, data: CaptureData): Buffer {
  const first = file.readUInt32LE(4);
  const own: ExifEntry[] = [];
  for (let i = 0; i < file.readUInt16LE(first); i++) {
    const at = first + 2 + 12 * i;
    const tag = file.readUInt16LE(at);
    if (tag === UPRIGHT.tag) continue;
    const value = file.subarray(at + 8, at + 12);
    own.push({ tag, type: file.readUInt16LE(at + 2), count: file.readUInt32LE(at + 4), value });
  }
  const padding = Buffer.alloc(file.length % 2);
  const { bytes, main } = directories(data, size, file.length + padding.length, own);
  const whole = Buffer.concat([file, padding, bytes]);
  whole.writeUInt32LE(main, 4);
  return whole;
}
