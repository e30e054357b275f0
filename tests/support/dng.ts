import { writeFile } from 'node:fs/promises';
import { linearFromSrgb } from '#shared/srgb';

/** From CIE XYZ to the colours of a made-up sensor, row by row. */
const COLOR_MATRIX = [0.8924, -0.1041, -0.176, -0.4317, 1.211, 0.2492, -0.0412, 0.1105, 0.6489];
const XYZ_FROM_SRGB = [
  0.4123908, 0.3575843, 0.1804808, 0.212639, 0.7151687, 0.0721923, 0.0193308, 0.1191948, 0.9505322,
];
const BLACK = 512;
const WHITE = 16383;

export interface DngPicture {
  width: number;
  height: number;
  /** Interleaved 8-bit sRGB: what the camera saw. */
  rgb: Uint8Array;
}

export interface DngOptions {
  /** As in a photo's EXIF; the picture is stored as it is. */
  orientation?: number;
  /** The camera's own JPEG. */
  preview?: { jpeg: Buffer; width: number; height: number };
  /** How much of the light reaches the sensor. */
  exposure?: number;
  /** What brightness at the sensor's limit has, in its own steps; darker places have less, as light does. */
  noise?: number;
  /** Nobody can develop it: most of the sensor's data is missing. */
  isUnreadable?: boolean;
  /** The colours that the file claims for the filter's square; in truth, red is first and blue is last. */
  filter?: [number, number, number, number];
  make?: string;
  model?: string;
  lens?: string;
  focalMm?: number;
  aperture?: number;
  iso?: number;
}

/** Writes the picture as a camera's sensor with a Bayer mosaic would have seen it. */
export async function writeDng(path: string, picture: DngPicture, options: DngOptions = {}): Promise<void> {
  await writeFile(path, encodeDng(picture, options));
}

export function encodeDng({ width, height, rgb }: DngPicture, options: DngOptions = {}): Buffer {
  const {
    orientation = 1,
    preview,
    exposure = 1,
    noise = 0,
    focalMm = 50,
    aperture = 2.8,
    iso = 100,
  } = options;
  const { make = 'Testcam', model = 'Testcam One', lens } = options;
  const cameraFromSrgb = multiply(COLOR_MATRIX, XYZ_FROM_SRGB);
  const neutral = [0, 3, 6].map(
    (row) => cameraFromSrgb[row] + cameraFromSrgb[row + 1] + cameraFromSrgb[row + 2],
  );
  const brightest = Math.max(...neutral);

  const linear = Float32Array.from({ length: 256 }, (_, i) => linearFromSrgb(i / 255));
  const scale = ((WHITE - BLACK) * exposure) / brightest;
  const mosaic = new Uint16Array(width * height);
  let random = 1;
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      const row = 3 * ((y & 1) + (x & 1));
      const light =
        cameraFromSrgb[row] * linear[rgb[3 * i]] +
        cameraFromSrgb[row + 1] * linear[rgb[3 * i + 1]] +
        cameraFromSrgb[row + 2] * linear[rgb[3 * i + 2]];
      let value = BLACK + light * scale;
      if (noise) {
        let sum = -2;
        for (let n = 0; n < 4; n++) sum += (random = (random * 48271) % 2147483647) / 2147483647;
        value += sum * 1.7 * noise * (0.1 + Math.sqrt((light * exposure) / brightest));
      }
      mosaic[i] = Math.min(WHITE, Math.max(0, Math.round(value)));
    }
  }

  const file = new TiffFile();
  const exif = file.addIfd([
    [33434, 'rational', [0.005]],
    [33437, 'rational', [aperture]],
    [34855, 'short', [iso]],
    [37386, 'rational', [focalMm]],
    ...(lens ? [[42036, 'ascii', lens] as Entry] : []),
  ]);
  const previews = preview
    ? [
        file.addIfd([
          [254, 'long', [1]],
          [256, 'long', [preview.width]],
          [257, 'long', [preview.height]],
          [258, 'short', [8, 8, 8]],
          [259, 'short', [7]],
          [262, 'short', [6]],
          [273, 'long', [file.addData(preview.jpeg)]],
          [277, 'short', [3]],
          [278, 'long', [preview.height]],
          [279, 'long', [preview.jpeg.length]],
        ]),
      ]
    : [];
  const sensor = Buffer.from(mosaic.buffer);
  return file.finish([
    [254, 'long', [0]],
    [256, 'long', [width]],
    [257, 'long', [height]],
    [258, 'short', [16]],
    [259, 'short', [1]],
    [262, 'short', [32803]],
    [271, 'ascii', make],
    [272, 'ascii', model],
    [273, 'long', [file.addData(options.isUnreadable ? sensor.subarray(0, 100) : sensor)]],
    [274, 'short', [orientation]],
    [277, 'short', [1]],
    [278, 'long', [height]],
    [279, 'long', [sensor.length]],
    ...(previews.length > 0 ? [[330, 'long', previews] as Entry] : []),
    [33421, 'short', [2, 2]],
    [33422, 'byte', options.filter ?? [0, 1, 1, 2]],
    [34665, 'long', [exif]],
    [50706, 'byte', [1, 4, 0, 0]],
    [50708, 'ascii', `${make} ${model}`],
    [50714, 'short', [BLACK]],
    [50717, 'short', [WHITE]],
    [50721, 'rational', COLOR_MATRIX],
    [50728, 'rational', neutral.map((value) => value / brightest)],
    [50778, 'short', [21]],
  ]);
}

function multiply(a: number[], b: number[]) {
  return Array.from({ length: 9 }, (_, i) => {
    const row = i - (i % 3);
    return a[row] * b[i % 3] + a[row + 1] * b[3 + (i % 3)] + a[row + 2] * b[6 + (i % 3)];
  });
}

type Entry = [tag: number, type: keyof typeof TYPES, value: number[] | string];
const TYPES = { byte: 1, ascii: 2, short: 3, long: 4, rational: 10 } as const;

/** Little-endian; its parts stand in the order in which they were added, behind the header. */
class TiffFile {
  private parts: Buffer[] = [Buffer.from('49492a0000000000', 'hex')];
  private length = 8;

  addData(data: Buffer): number {
    const at = this.length;
    const padding = Buffer.alloc(data.length % 2);
    this.parts.push(data, padding);
    this.length += data.length + padding.length;
    return at;
  }

  addIfd(entries: Entry[]): number {
    const table = Buffer.alloc(2 + 12 * entries.length + 4);
    table.writeUInt16LE(entries.length);
    entries.forEach(([tag, type, value], i) => {
      const data = valueBytes(type, value);
      const at = 2 + 12 * i;
      table.writeUInt16LE(tag, at);
      table.writeUInt16LE(TYPES[type], at + 2);
      table.writeUInt32LE(type === 'ascii' ? data.length : value.length, at + 4);
      if (data.length <= 4) data.copy(table, at + 8);
      else table.writeUInt32LE(this.addData(data), at + 8);
    });
    return this.addData(table);
  }

  finish(entries: Entry[]): Buffer {
    this.parts[0].writeUInt32LE(this.addIfd(entries), 4);
    return Buffer.concat(this.parts);
  }
}

function valueBytes(type: Entry[1], value: number[] | string): Buffer {
  if (typeof value === 'string') return Buffer.from(`${value}\0`);
  if (type === 'byte') return Buffer.from(value);
  if (type === 'short') return Buffer.from(Uint16Array.from(value).buffer);
  if (type === 'long') return Buffer.from(Uint32Array.from(value).buffer);
  return Buffer.from(Int32Array.from(value.flatMap((number) => [Math.round(number * 1e6), 1e6])).buffer);
}
