import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { MIB } from '#shared/byte-units';
import { encodeDng } from '../../../../tests/support/dng';
import { readCaptureData } from './capture-data';
import { encodePhoto } from '../export/files';

const frame = { width: 8, height: 6, pixels: new Uint8ClampedArray(8 * 6 * 4).fill(99) };

let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'pellux-capture-'))));
afterAll(() => rm(folder, { recursive: true }));

async function exported(sourcePath: string, format: 'jpeg' | 'png' | 'tiff' | 'webp') {
  const file = join(folder, `exported-${format}`);
  await writeFile(file, (await encodePhoto(frame, sourcePath, { format, quality: 90 })).content);
  return file;
}

/** The latitude's fractions. */
const PLACE = Buffer.from('1f000000010000000c00000001000000', 'hex');

/** By tag: texts as they are, numbers as their bytes. */
async function told(file: string) {
  const data = await readCaptureData(file);
  const values = (entries: { tag: number; type: number; value: Buffer }[] = []) =>
    Object.fromEntries(
      entries.map(({ tag, type, value }) => [
        tag.toString(16),
        type === 2 ? value.toString().replace(/\0+$/, '') : value.toString('hex'),
      ]),
    );
  return { main: values(data?.main), exif: values(data?.exif) };
}

test('what a photo tells of its origin survives every format, but for its orientation and its place', async () => {
  const photo = join(folder, 'photo.jpg');
  await sharp(frame.pixels, { raw: { width: 8, height: 6, channels: 4 } })
    .withExif({
      IFD0: {
        Make: 'Testcam',
        Model: 'One',
        Artist: 'Zhang Wei',
        Copyright: '(C) Zhang',
        Software: 'Camera 1.0',
      },
      IFD2: { DateTimeOriginal: '2026:05:01 10:11:12', ExposureTime: '1/250', LensModel: '85mm F1.2' },
      IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '31/1 12/1 0/1' },
    })
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toFile(photo);
  expect((await readFile(photo)).includes(PLACE)).toBe(true);

  let file = photo;
  for (const format of ['tiff', 'webp', 'png', 'jpeg'] as const) {
    file = await exported(file, format);
    const { width, height, orientation = 1, hasProfile, density } = await sharp(file).metadata();
    expect([format, width, height, orientation, hasProfile]).toEqual([format, 8, 6, 1, true]);
    // Of a WebP, the codec library doesn't tell it.
    expect(density).toBe(format === 'webp' ? undefined : 300);
    expect((await readFile(file)).includes(PLACE), 'where it was taken').toBe(false);
    // Other readers must get through the file's end as well.
    expect((await sharp(file, { failOn: 'warning' }).raw().toBuffer()).length).toBe(8 * 6 * 3);
  }
  // Written anew by the codec library, so that it has to understand all of it.
  const rewritten = join(folder, 'rewritten.jpg');
  await sharp(file)
    .withExifMerge({ IFD0: { Software: 'Other' } })
    .jpeg()
    .toFile(rewritten);
  expect(await told(rewritten)).toEqual({
    main: { '10f': 'Testcam', '110': 'One', '13b': 'Zhang Wei', '8298': '(C) Zhang' },
    exif: { '829a': '01000000fa000000', '9003': '2026:05:01 10:11:12', a434: '85mm F1.2' },
  });
});

test('a JPEG with any number of filling bytes tells it, and one of countless segments costs no time', async () => {
  const photo = await sharp(frame.pixels, { raw: { width: 8, height: 6, channels: 4 } })
    .withExif({ IFD0: { Make: 'Testcam' } })
    .jpeg()
    .toBuffer();
  const file = join(folder, 'filled.jpg');
  const before = (bytes: Buffer) =>
    writeFile(file, Buffer.concat([photo.subarray(0, 2), bytes, photo.subarray(2)]));
  await before(Buffer.alloc(20 * MIB, 0xff));
  expect((await told(file)).main).toEqual({ '10f': 'Testcam' });
  await before(Buffer.alloc(20 * MIB, Buffer.from('fffe0002', 'hex')));
  expect(await readCaptureData(file)).toBeNull();
});

test('RAW files tell it as well; a photo without any gets none', async () => {
  const raw = join(folder, 'a.dng');
  await writeFile(
    raw,
    encodeDng({ width: 8, height: 6, rgb: new Uint8Array(144) }, { lens: '50mm', make: '相机' }),
  );
  const { main, exif } = await told(await exported(raw, 'jpeg'));
  expect([main['10f'], exif.a434, exif['8827']]).toEqual(['相机', '50mm', '6400']);

  // Its directories are files of their own, here in the other byte order.
  const directory = (tag: string, text: string) =>
    Buffer.from(
      `4d4d002a00000008 0001 ${tag} 0002 00000004 ${Buffer.from(text).toString('hex')}00 00000000`.replaceAll(
        ' ',
        '',
      ),
      'hex',
    );
  const boxes = [
    Buffer.from('\0\0\0\x18ftypcrx \0\0\0\x01crx isom\0\0\0\x28CMT1', 'latin1'),
    directory('010f', 'Cam'),
    Buffer.from('\0\0\0\x28CMT2', 'latin1'),
    directory('a434', '50m'),
  ];
  const cr3 = join(folder, 'a.cr3');
  await writeFile(cr3, Buffer.concat(boxes));
  expect(await told(cr3)).toEqual({ main: { '10f': 'Cam' }, exif: { a434: '50m' } });

  const plain = join(folder, 'plain.png');
  await sharp(frame.pixels, { raw: { width: 8, height: 6, channels: 4 } }).toFile(plain);
  expect(await readCaptureData(await exported(plain, 'jpeg'))).toBeNull();
  // Gone meanwhile: the picture itself is safe.
  expect((await sharp(await exported(join(folder, 'gone.jpg'), 'jpeg')).metadata()).width).toBe(8);
});
