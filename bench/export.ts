import { copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { BatchExportRequest } from '#shared/batch-export-types';
import { defaultGeometry } from '#shared/editor-types';
import { startApp } from '../tests/support/app';
import { writeDng } from '../tests/support/dng';
import { everyToolMoved } from './grade';
import type { Benchmark, Row } from './measure';
import { photograph } from './open-window';

const WIDTH = 6000;
const HEIGHT = 4000;
const PHOTOS = 12;

/** A batch in the real application: from one finished file to the next. */
export const exportBatch: Benchmark = {
  name: 'export',
  async measure() {
    const app = await startApp({ signedIn: true });
    try {
      const folder = join(app.dataDir, 'photos');
      await mkdir(folder);
      const jpeg = join(folder, 'a.jpg');
      const raw = join(folder, 'a.dng');
      await photograph(WIDTH, HEIGHT).jpeg({ quality: 92 }).toFile(jpeg);
      const rgb = await photograph(WIDTH, HEIGHT).removeAlpha().raw().toBuffer();
      await writeDng(raw, { width: WIDTH, height: HEIGHT, rgb });

      const batch = async (what: string, source: string, goal: number): Promise<Row> => {
        const sourcePaths = Array.from({ length: PHOTOS }, (_, i) => source.replace('a.', `${i}.`));
        for (const path of sourcePaths) await copyFile(source, path);
        const request: Partial<BatchExportRequest> = {
          jobId: what,
          sourcePaths,
          mode: 'sameParams',
          geometry: defaultGeometry(),
          format: 'jpeg',
          quality: 92,
          alsoExportClean: false,
          destDir: join(app.dataDir, what),
        };
        const { result } = await app.cdp<{ result: { value: { times: number[]; failed: number } } }>(
          'Runtime.evaluate',
          {
            expression: `(async () => {
              const times = [];
              const stop = api.batchExport.onProgress(() => times.push(performance.now()));
              const params = { ...(await api.editor.defaultParams()), ...${JSON.stringify(everyToolMoved())} };
              const { failed } = await api.batchExport.start({ ...${JSON.stringify(request)}, params });
              stop();
              return { times, failed };
            })()`,
            awaitPromise: true,
            returnByValue: true,
          },
        );
        const { times, failed } = result.value;
        if (failed > 0) throw new Error(`${failed} photos failed`);
        await Promise.all(sourcePaths.map((path) => rm(path)));
        const values = times.slice(1).map((time, i) => time - times[i]);
        return { what, unit: 'ms', values, goal: { at: 'median', value: goal } };
      };
      const rows = [
        await batch('24 MP JPEG, every tool, to JPEG 92', jpeg, 700),
        await batch('24 MP RAW, every tool, to JPEG 92', raw, 1500),
      ];
      const status = await readFile(`/proc/${app.process.pid}/status`, 'utf8');
      const peak = Number(/VmHWM:\s+(\d+)/.exec(status)![1]) / 1024;
      return [
        ...rows,
        { what: 'peak of the main process', unit: 'MiB', values: [peak], goal: { at: 'max', value: 1536 } },
      ];
    } finally {
      await app.quit();
      await rm(app.dataDir, { recursive: true, force: true });
    }
  },
};
