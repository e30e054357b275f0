/*
 * Times how long the page waits for a photo to open, as a JPEG and as a DNG. Each format is
 * written once into the app's data folder and linked under thirty names; a single script in the
 * page then opens a list of paths in turn and returns the times. The order of the series matters:
 * the first opening of each path has to come before any repeat of it.
 */
import { link, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RawDecodeOptions } from '#shared/editor-types';
import { writeDng } from '../tests/support/dng';
import { p95Row, type Benchmark } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

/**
 * Names for each format, and so the number of times in each row.
 */
const OPENINGS = 30;
const [WIDTH, HEIGHT] = [6000, 4000];

/** What the editor waits for: from the page's call to the whole answer in its hands. */
export const open: Benchmark = {
  name: 'open',
  title: 'Opening a photo of 24 megapixels, for the page',
  async measure() {
    const app = await openApp();
    try {
      const folder = join(app.dataDir, 'photos');
      await mkdir(folder);
      const jpeg = await photograph(WIDTH, HEIGHT).jpeg({ quality: 92 }).toBuffer();
      const photos = await copies(join(folder, 'photo.jpg'), (path) => writeFile(path, jpeg));
      const raws = await copies(join(folder, 'photo.dng'), async (path) => {
        const rgb = await photograph(WIDTH, HEIGHT).removeAlpha().raw().toBuffer();
        const preview = { jpeg, width: WIDTH, height: HEIGHT };
        await writeDng(path, { width: WIDTH, height: HEIGHT, rgb }, { preview });
      });

      const openAll = (paths: string[], options: RawDecodeOptions = {}) =>
        app.evaluate<number[]>(`(async () => {
          const times = [];
          for (const path of ${JSON.stringify(paths)}) {
            const start = performance.now();
            await api.editor.openPreview(path, 1920, ${JSON.stringify(options)});
            times.push(performance.now() - start);
          }
          return times;
        })()`);
      const cold = await openAll(photos);
      const coldRaw = await openAll(raws);
      // The same files as in the series before, so only the option sets the two rows apart.
      const developed = await openAll(raws, { rawSource: 'libraw' });
      // Brings back the first two photos; these times are dropped.
      await openAll(photos.slice(0, 2));
      // Goes 0, 1, 0, 1 and so on, so each timed opening changes to the other photo instead of
      // asking for the current one again.
      const cached = await openAll(photos.map((_, index) => photos[index % 2]));
      return [
        p95Row('JPEG', cold, 250),
        p95Row('RAW, by its own JPEG', coldRaw, 300),
        p95Row('RAW, developed', developed, 400),
        p95Row('again, still decoded', cached, 60),
      ];
    } finally {
      await app.close();
    }
  },
};

/** One file under many names. */
async function copies(path: string, write: (path: string) => Promise<void>): Promise<string[]> {
  // Hard links share the bytes on disk, so thirty large photos take the room of one while each has
  // its own path. The file written first is not among the names answered.
  await write(path);
  const names = Array.from({ length: OPENINGS }, (_, index) => path.replace('.', `-${index}.`));
  for (const name of names) await link(path, name);
  return names;
}
