/*
 * Times batch exports through a running application and reads the memory of its main process from
 * Linux's /proc. One JPEG and one DNG are made in a temporary folder, then withExports opens an
 * application, lends out the functions that exportsOf binds to it, and closes it whatever happens.
 * exportCopies answers with the moments at which progress was reported, counted from the start of
 * the batch, and stepsOf turns those into the time between files. The first exports come from
 * fresh applications; the last of these stays open for the singles, the two long batches and the
 * memory readings.
 */
import { readFileSync } from 'node:fs';
import { link, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { BatchExportRequest } from '#shared/batch-export-types';
import { defaultGeometry } from '#shared/editor-types';
import { writeDng } from '../tests/support/dng';
import { everyToolMoved } from './grade';
import { growthOf, medianRow, type Benchmark, type Row } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

const [WIDTH, HEIGHT] = [6000, 4000];
const STARTS = 5;
const SINGLES = 5;
const JPEGS = 100;
const RAWS = 12;

/** Batches in the real application: from one finished file to the next, and what the main process holds. */
export const exportBatch: Benchmark = {
  name: 'export',
  title: 'Exporting 24 megapixels with every colour tool, to JPEG 92',
  async measure() {
    const folder = await mkdtemp(join(tmpdir(), 'bench-export-'));
    try {
      const jpeg = join(folder, 'photo.jpg');
      const raw = join(folder, 'photo.dng');
      await photograph(WIDTH, HEIGHT).jpeg({ quality: 92 }).toFile(jpeg);
      const rgb = await photograph(WIDTH, HEIGHT).removeAlpha().raw().toBuffer();
      await writeDng(raw, { width: WIDTH, height: HEIGHT, rgb });

      const firsts: number[] = [];
      // Starts at 1 because the application opened below gives one more sample: four here and one
      // there make the five of STARTS.
      for (let i = 1; i < STARTS; i++) {
        firsts.push(...(await withExports(({ exportFirst }) => exportFirst(jpeg))));
      }
      return await withExports(async ({ exportFirst, exportCopies, readMemory }) => {
        firsts.push(...(await exportFirst(jpeg)));
        const singles: number[] = [];
        for (let i = 0; i < SINGLES; i++) singles.push(...(await exportCopies(jpeg, 1)));

        const held: number[] = [];
        // Memory is sampled during the JPEG batch alone. The timer is cleared in finally, so a
        // failed batch doesn't leave it running and keep the process alive.
        const sampling = setInterval(() => held.push(readMemory('VmRSS')), 50);
        const jpegs = stepsOf(await exportCopies(jpeg, JPEGS).finally(() => clearInterval(sampling)));
        const raws = stepsOf(await exportCopies(raw, RAWS));
        // VmHWM is the highest resident size since the process began, so reading it here, after
        // both batches, takes in the singles and the RAW files too.
        return [
          medianRow('JPEG, the first one', firsts, 900),
          medianRow('JPEG, a single one after others', singles, 900),
          medianRow('JPEG, each of a batch', jpegs, 240),
          medianRow('RAW, each of a batch', raws, 360),
          memoryRow('main process: peak', readMemory('VmHWM'), 1126),
          memoryRow(`main process: growth, second half of ${JPEGS}`, growthOf(held), 64),
        ];
      });
    } finally {
      await rm(folder, { recursive: true });
    }
  },
};

/** From one finished file to the next. */
export const stepsOf = (times: number[]) => times.slice(1).map((time, i) => time - times[i]);

const memoryRow = (what: string, value: number, goal: number): Row => ({
  what,
  unit: 'MiB',
  values: [value],
  goal: { at: 'max', value: goal },
});

/** In an application of its own. */
export async function withExports<T>(use: (exports: ReturnType<typeof exportsOf>) => Promise<T>) {
  const app = await openApp();
  try {
    return await use(exportsOf(app));
  } finally {
    await app.close();
  }
}

function exportsOf(app: Awaited<ReturnType<typeof openApp>>) {
  // Numbers the batches within one application. Each gets its own job, source folder and
  // destination, such as photos/3 and "batch 3"; in a folder used twice, link would fail on names
  // that exist.
  let batches = 0;

  /** When each file was finished, in ms from the start. */
  async function exportCopies(source: string, count: number, before = '') {
    const batch = `${batches++}`;
    const folder = join(app.dataDir, 'photos', batch);
    await mkdir(folder, { recursive: true });
    const sourcePaths = Array.from({ length: count }, (_, i) => join(folder, `${i}${extname(source)}`));
    // Hard links give each photo a path of its own without copying its data. They need the source
    // and the application's data folder on one file system.
    for (const path of sourcePaths) await link(source, path);
    const request: Partial<BatchExportRequest> = {
      jobId: batch,
      sourcePaths,
      mode: 'sameParams',
      geometry: defaultGeometry(),
      format: 'jpeg',
      quality: 92,
      alsoExportClean: false,
      destDir: join(app.dataDir, `batch ${batch}`),
    };
    // Runs in the page, with the request and the parameters pasted in as JSON. What "before" holds
    // runs ahead of the clock and can use request and params, so the second spent at the dialog
    // isn't counted.
    const { times, failed } = await app.evaluate<{ times: number[]; failed: number }>(`(async () => {
      const times = [];
      const request = ${JSON.stringify(request)};
      const params = { ...(await api.editor.defaultParams()), ...${JSON.stringify(everyToolMoved())} };
      ${before}
      const start = performance.now();
      const stop = api.batchExport.onProgress(() => times.push(performance.now() - start));
      const { failed } = await api.batchExport.start({ ...request, params });
      stop();
      return { times, failed };
    })()`);
    // A batch with failures gives no times at all, since its steps would not be those of finished
    // files.
    if (failed > 0) throw new Error(`${failed} photos failed`);
    return times;
  }

  return {
    exportCopies,

    /** It has a dialog, at which nobody looks for less than a second. */
    exportFirst: (source: string) =>
      exportCopies(
        source,
        1,
        `void api.editor.prepareExport(params, request.sourcePaths[0]);
        await new Promise((resolve) => setTimeout(resolve, 1000));`,
      ),

    /** In MiB. */
    readMemory(figure: 'VmRSS' | 'VmHWM') {
      // The kernel writes these figures in kB, hence the division: 1153024 kB are 1126 MiB.
      const status = readFileSync(`/proc/${app.process.pid}/status`, 'utf8');
      return Number(new RegExp(`${figure}:\\s+(\\d+)`).exec(status)![1]) / 1024;
    },
  };
}
