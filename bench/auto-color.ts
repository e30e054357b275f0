/*
 * Measures what automatic colour costs in two places: from a click to the new preview, and per
 * photo in a batch export. The first part runs in the page on an open preview and keeps the first
 * click apart from the warm ones. The second exports the same photo under many names with and
 * without the automatic colour and compares the two paces. Both use one picture drawn at the
 * start.
 */
import { link } from 'node:fs/promises';
import { join } from 'node:path';
import type { BatchExportRequest } from '#shared/batch-export-types';
import { defaultGeometry } from '#shared/editor-types';
import { summarizeDurations } from '#shared/preview-perf-metrics';
import type { Benchmark } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

/**
 * The loop below runs from 0 up to and including this, so 21 clicks are timed: one first and 20
 * warm.
 */
const CLICKS = 20;
const FILES = 16;
/** Nobody judges a photo sooner. The panel loads the models meanwhile, as here. */
const LOOK_MS = 1000;

export const autoColor: Benchmark = {
  name: 'auto',
  title: 'Automatic colour',
  async measure() {
    const app = await openApp();
    try {
      const photo = join(app.dataDir, 'photo.jpg');
      await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
      // The preparation is started but not awaited, so the first click may still meet it at work.
      // Clearing happens after the clock has stopped and lets the next click start from an
      // uncoloured photo.
      const [first, ...warm] = await app.evaluate<number[]>(`(async () => {
        const { previewSessionId } = await api.editor.openPreview(${JSON.stringify(photo)}, 1920);
        await api.editor.renderPreview(await api.editor.defaultParams());
        void api.editor.prepareAutoColor();
        await new Promise((resolve) => setTimeout(resolve, ${LOOK_MS}));
        const times = [];
        for (let i = 0; i <= ${CLICKS}; i++) {
          const start = performance.now();
          const answer = await api.editor.runAutoColor(previewSessionId);
          if (!answer.ok) throw new Error(answer.code);
          await api.editor.renderPreview(answer.params);
          times.push(performance.now() - start);
          await api.editor.clearAutoColor();
        }
        return times;
      })()`);

      // Exports one batch and returns the median gap between its progress events, in milliseconds.
      const exportEach = async (autoColorApplied: boolean, round: number) => {
        const name = `${autoColorApplied ? 'ai' : 'plain'} ${round}`;
        const sourcePaths = Array.from({ length: FILES }, (_, i) => join(app.dataDir, `${name}-${i}.jpg`));
        // Hard links give 16 paths without copying the data. `link` fails on a path that exists,
        // hence the kind and the round in the name, as in `ai 0-3.jpg`.
        for (const path of sourcePaths) await link(photo, path);
        const request: Partial<BatchExportRequest> = {
          ...{ jobId: name, sourcePaths, mode: 'sameParams', geometry: defaultGeometry() },
          ...{ format: 'jpeg', quality: 92, alsoExportClean: false, destDir: join(app.dataDir, name) },
          recipe: { autoColorApplied },
        };
        // Both kinds of batch get the same exposure, so they differ in `autoColorApplied` alone.
        const times = await app.evaluate<number[]>(`(async () => {
          const times = [];
          const stop = api.batchExport.onProgress(() => times.push(performance.now()));
          const params = { ...(await api.editor.defaultParams()), exposure: 0.1 };
          const { failed } = await api.batchExport.start({ ...${JSON.stringify(request)}, params });
          stop();
          if (failed > 0) throw new Error(failed + ' photos failed');
          return times;
        })()`);
        // Entry i of the slice is times[i + 1], so each event loses its predecessor: 500, 620 and
        // 750 give 120 and 130. The time before the first event, with the start of the batch in
        // it, drops out.
        return summarizeDurations(times.slice(1).map((time, i) => time - times[i])).p50;
      };
      const added: number[] = [];
      // The plain batch runs first, then the other: 300 and 380 ms per photo add 80.
      for (let round = 0; round < 3; round++)
        added.push(-(await exportEach(false, round)) + (await exportEach(true, round)));
      return [
        {
          what: 'click to new frame at 1920, a second after the first photo came',
          unit: 'ms',
          values: [first],
          goal: { at: 'max', value: 400 },
        },
        {
          what: 'click to new frame at 1920, warm',
          unit: 'ms',
          values: warm,
          goal: { at: 'median', value: 100 },
        },
        {
          ...{ what: 'added to each 24-megapixel photo of a batch', unit: 'ms', values: added },
          goal: { at: 'median', value: 100 },
        },
      ];
    } finally {
      await app.close();
    }
  },
};
