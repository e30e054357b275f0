import { readFileSync } from 'node:fs';
import { link, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { BatchExportRequest } from '#shared/batch-export-types';
import { defaultGeometry } from '#shared/editor-types';
import { writeDng } from '../tests/support/dng';
import { everyToolMoved } from './grade';
import { growthOf, type Benchmark, type Row } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

const [WIDTH, HEIGHT] = [6000, 4000];
const SINGLES = 6;
const JPEGS = 100;
const RAWS = 12;

/** Batches in the real application: from one finished file to the next, and what the main process holds. */
export const exportBatch: Benchmark = {
  name: 'export',
  title: 'Exporting 24 megapixels with every colour tool, to JPEG 92',
  async measure() {
    const app = await openApp();
    /** In MiB. */
    const readMemory = (figure: 'VmRSS' | 'VmHWM') => {
      const status = readFileSync(`/proc/${app.process.pid}/status`, 'utf8');
      return Number(new RegExp(`${figure}:\\s+(\\d+)`).exec(status)![1]) / 1024;
    };
    let batches = 0;
    /** When each file was finished, in ms from the start. */
    const exportCopies = async (source: string, count: number) => {
      const batch = batches++;
      const sourcePaths = Array.from({ length: count }, (_, i) => source.replace('.', `-${batch}-${i}.`));
      for (const path of sourcePaths) await link(source, path);
      const request: Partial<BatchExportRequest> = {
        jobId: `${batch}`,
        sourcePaths,
        mode: 'sameParams',
        geometry: defaultGeometry(),
        format: 'jpeg',
        quality: 92,
        alsoExportClean: false,
        destDir: join(app.dataDir, `batch ${batch}`),
      };
      // The first export has a dialog, at which nobody looks for less than a second.
      const shown = `
        void api.editor.prepareExport(params, ${JSON.stringify(sourcePaths[0])});
        await new Promise((resolve) => setTimeout(resolve, 1000));`;
      const { times, failed } = await app.evaluate<{ times: number[]; failed: number }>(`(async () => {
        const times = [];
        const params = { ...(await api.editor.defaultParams()), ...${JSON.stringify(everyToolMoved())} };
        ${batch === 0 ? shown : ''}
        const start = performance.now();
        const stop = api.batchExport.onProgress(() => times.push(performance.now() - start));
        const { failed } = await api.batchExport.start({ ...${JSON.stringify(request)}, params });
        stop();
        return { times, failed };
      })()`);
      if (failed > 0) throw new Error(`${failed} photos failed`);
      return times;
    };
    const stepsOf = (times: number[]) => times.slice(1).map((time, i) => time - times[i]);
    try {
      const folder = join(app.dataDir, 'photos');
      await mkdir(folder);
      const jpeg = join(folder, 'photo.jpg');
      const raw = join(folder, 'photo.dng');
      await photograph(WIDTH, HEIGHT).jpeg({ quality: 92 }).toFile(jpeg);
      const rgb = await photograph(WIDTH, HEIGHT).removeAlpha().raw().toBuffer();
      await writeDng(raw, { width: WIDTH, height: HEIGHT, rgb });

      const singles: number[] = [];
      for (let i = 0; i < SINGLES; i++) singles.push(...(await exportCopies(jpeg, 1)));

      const held: number[] = [];
      const sampling = setInterval(() => held.push(readMemory('VmRSS')), 50);
      const jpegs = stepsOf(await exportCopies(jpeg, JPEGS).finally(() => clearInterval(sampling)));
      const raws = stepsOf(await exportCopies(raw, RAWS));

      const row = (
        what: string,
        unit: Row['unit'],
        values: number[],
        at: 'median' | 'max',
        value: number,
      ): Row => ({
        what,
        unit,
        values,
        goal: { at, value },
      });
      return [
        row('JPEG, the first one', 'ms', singles.slice(0, 1), 'median', 900),
        row('JPEG, a single one after others', 'ms', singles.slice(1), 'median', 900),
        row('JPEG, each of a batch', 'ms', jpegs, 'median', 240),
        row('RAW, each of a batch', 'ms', raws, 'median', 360),
        row('main process: peak', 'MiB', [readMemory('VmHWM')], 'max', 1126),
        row(`main process: growth, second half of ${JPEGS}`, 'MiB', [growthOf(held)], 'max', 64),
      ];
    } finally {
      await app.close();
    }
  },
};
