import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { PHOTO_SWITCH_PERF_GATES } from '#shared/photo-switch-perf-gates';
import { summarizeDurations } from '#shared/preview-perf-metrics';
import { clearDecodedPreviewCache } from '../../src/main/editor/decoded-preview-cache';
import { openPreview } from '../../src/main/editor/preview-session';

const { env } = process;
const rounds = Number(env.PHOTO_SWITCH_BENCH_ROUNDS || 8);
const edge = Number(env.PHOTO_SWITCH_BENCH_EDGE || 1024);
const { jpegColdQuickFrameP95Ms, cachedFrameP95Ms } = PHOTO_SWITCH_PERF_GATES;

export async function run() {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-bench-'));
  try {
    const photos = await Promise.all(
      ['a', 'b'].map(async (name, index) => {
        const path = join(folder, `${name}.jpg`);
        const background = { r: 60 + 90 * index, g: 120, b: 160 };
        await sharp({ create: { width: 1600, height: 1066, channels: 3, background } })
          .jpeg({ quality: 85 })
          .toFile(path);
        return path;
      }),
    );
    const timeOpens = async (beforeEach: () => void) => {
      const durations: number[] = [];
      for (let round = 0; round < rounds; round++) {
        beforeEach();
        const start = performance.now();
        await openPreview(photos[round % 2], edge);
        durations.push(performance.now() - start);
      }
      return summarizeDurations(durations);
    };

    const coldJpegMs = await timeOpens(clearDecodedPreviewCache);
    for (const photo of photos) await openPreview(photo, edge);
    const cachedAbMs = await timeOpens(() => {});
    const ok = {
      cold: coldJpegMs.p95 <= jpegColdQuickFrameP95Ms,
      cached: cachedAbMs.p95 <= cachedFrameP95Ms,
    };
    const gates = { jpegColdQuickFrameP95Ms, cachedFrameP95Ms };
    const timestamp = new Date().toISOString();
    console.log(JSON.stringify({ timestamp, edge, rounds, coldJpegMs, cachedAbMs, gates, ok }, null, 2));
    if (env.PHOTO_SWITCH_BENCH_STRICT === '1' && !(ok.cold && ok.cached)) process.exitCode = 1;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
