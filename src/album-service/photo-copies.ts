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
  const shown = sharp(data, { raw: { width, height, channels } });
  const [r, g, b] = await shown.clone().resize(1, 1, { fit: 'fill' }).raw().toBuffer();
  const small = shown.clone().resize(SMALL_EDGE, SMALL_EDGE, { fit: 'inside', withoutEnlargement: true });

  const keep = async (copy: typeof shown) => {
    const stream = Readable.from([await copy.toBuffer()]);
    return (await files.receive(dirname(photoKey) as Place, { name: 'copy.jpg', stream })).key;
  };
  const small_key = await keep(small.jpeg({ quality: 70, mozjpeg: true }));
  try {
    // It comes in over the small one, line by line.
    const large_key = await keep(shown.jpeg({ quality: 80 }));
    return { small_key, large_key, ratio: width / height, tint: `rgb(${r} ${g} ${b})` };
  } catch (error) {
    await files.remove(small_key);
    throw error;
  }
}
