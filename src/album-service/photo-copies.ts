import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import type { Place, ServiceFiles } from './files';
import { loadSharp, READ_OPTIONS } from './load-sharp';

/** For the overview, also on a slow line; sharp enough for a row of photos on a dense screen. */
const SMALL_EDGE = 720;
const SCREEN_EDGE = 2048;

/** What shows a photo to the album's client until they download it. The members are columns of `pack_files`. */
export interface PhotoCopies {
  small_key: string;
  large_key: string;
  /** Width by height: its place is there before it. */
  ratio: number;
  /** Its middle colour, as CSS has it. */
  tint: string;
}

/** The photo is decoded once for all of them. They come into its folder. */
export async function makeCopies(files: ServiceFiles, photoKey: string): Promise<PhotoCopies> {
  const sharp = await loadSharp();
  const { data, info } = await sharp(files.pathOf(photoKey)!, READ_OPTIONS)
    .autoOrient()
    .resize(SCREEN_EDGE, SCREEN_EDGE, { fit: 'inside', withoutEnlargement: true })
    .flatten({ background: '#fff' })
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  const shown = () => sharp(data, { raw: { width, height, channels } });
  const [small, large, [r, g, b]] = await Promise.all([
    shown()
      .resize(SMALL_EDGE, SMALL_EDGE, { fit: 'inside', withoutEnlargement: true })
      .jpeg({ quality: 70, mozjpeg: true })
      .toBuffer(),
    // It comes in over the small one, line by line.
    shown().jpeg({ quality: 80 }).toBuffer(),
    shown().resize(1, 1, { fit: 'fill' }).raw().toBuffer(),
  ]);

  const keep = async (copy: Buffer) =>
    (await files.receive(dirname(photoKey) as Place, { name: 'copy.jpg', stream: Readable.from([copy]) }))
      .key;
  const small_key = await keep(small);
  try {
    return {
      small_key,
      large_key: await keep(large),
      ratio: width / height,
      tint: `rgb(${r} ${g} ${b})`,
    };
  } catch (error) {
    await files.remove(small_key);
    throw error;
  }
}
