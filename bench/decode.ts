/*
 * Times four ways of decoding the same drawn photo, called directly in this process: a JPEG, a RAW
 * through the JPEG inside it, and that RAW developed small and in full. Both files lie in a
 * temporary folder that is removed even after a failure.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { decodeFullResSource, decodePreviewSource } from '../src/main/editor/decode-preview';
import { writeDng } from '../tests/support/dng';
import { medianRow, type Benchmark, type Row } from './measure';
import { photograph } from './photograph';

const WIDTH = 6000;
const HEIGHT = 4000;
const ROUNDS = 9;

/** Decodes without the child process around them. */
export const decode: Benchmark = {
  name: 'decode',
  title: 'Decoding 24 megapixels',
  async measure() {
    const folder = await mkdtemp(join(tmpdir(), 'bench-decode-'));
    try {
      // Three bytes a pixel without alpha, 72,000,000 in all.
      const rgb = await photograph(WIDTH, HEIGHT).removeAlpha().raw().toBuffer();
      const jpeg = await photograph(WIDTH, HEIGHT).jpeg({ quality: 92 }).toBuffer();
      const photo = join(folder, 'photo.jpg');
      const raw = join(folder, 'photo.dng');
      await writeFile(photo, jpeg);
      // The RAW carries the very JPEG of the first row, so the first two rows differ by the
      // container around it.
      const preview = { jpeg, width: WIDTH, height: HEIGHT };
      await writeDng(raw, { width: WIDTH, height: HEIGHT, rgb }, { preview });

      const developed = { rawSource: 'libraw' } as const;
      // Each entry is awaited before the next begins, so no two decodes compete.
      return [
        await time('JPEG to 1920', 120, () => decodePreviewSource(photo, 1920)),
        await time('RAW, by its own JPEG, to 1920', 150, () => decodePreviewSource(raw, 1920)),
        await time('RAW, developed to 1920', 400, () => decodePreviewSource(raw, 1920, developed)),
        await time('RAW, developed in full', 1000, () => decodeFullResSource(raw, developed)),
      ];
    } finally {
      await rm(folder, { recursive: true });
    }
  },
};

/**
 * The first call warms up and is not counted. Of the nine that follow, the fifth in order of size
 * is the median.
 */
async function time(what: string, goal: number, work: () => Promise<unknown>): Promise<Row> {
  await work();
  const values = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work();
    values.push(performance.now() - start);
  }
  return medianRow(what, values, goal);
}
