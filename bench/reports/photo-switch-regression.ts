import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { isStaleJobError } from '#shared/latest-only-job';
import { PHOTO_SWITCH_PERF_GATES, p95WithinBudget } from '#shared/photo-switch-perf-gates';
import { summarizeDurations } from '#shared/preview-perf-metrics';
import { openPreview, renderOriginalPreview } from '../../src/main/editor/preview-session';
import { writeDng } from '../../tests/support/dng';

const [width, height] = [1280, 853];
const EDGE = 1024;
const PHOTOS = 20;

export async function run() {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-switch-'));
  try {
    const picture = (red: number) =>
      sharp({ create: { width, height, channels: 3, background: { r: red, g: 110, b: 140 } } });
    const photos: string[] = [];
    for (let index = 0; index < PHOTOS; index++) {
      photos.push(join(folder, `${index}.jpg`));
      await picture(10 * index).toFile(photos[index]);
    }
    const raw = join(folder, 'camera.dng');
    const preview = { jpeg: await picture(90).jpeg().toBuffer(), width, height };
    await writeDng(raw, { width, height, rgb: await picture(90).raw().toBuffer() }, { preview });

    const burst = await openAtOnce(photos);
    const times: number[] = [];
    for (const photo of photos.slice(0, 2)) await openPreview(photo, EDGE);
    for (let turn = 0; turn < PHOTOS; turn++) {
      const start = performance.now();
      await openPreview(photos[turn % 2], EDGE);
      times.push(performance.now() - start);
    }
    const mixed = await openAtOnce([photos[0], raw, photos[1]]);

    const { cachedFrameP95Ms } = PHOTO_SWITCH_PERF_GATES;
    const inTurn = { ...summarizeDurations(times), ok: p95WithinBudget(times, cachedFrameP95Ms) };
    console.log(JSON.stringify({ timestamp: new Date().toISOString(), burst, inTurn, mixed }, null, 2));
    if (!burst.ok || !mixed.ok) process.exitCode = 1;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** All but the last may be overtaken, and may fail for no other reason. */
async function openAtOnce(paths: string[]) {
  const results = await Promise.allSettled(paths.map((path) => openPreview(path, EDGE)));
  const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []));
  const lastIsOpen = (await renderOriginalPreview()).sourcePath === paths.at(-1);
  return {
    opened: results.length - failures.length,
    overtaken: failures.filter(isStaleJobError).length,
    lastIsOpen,
    ok: lastIsOpen && failures.every(isStaleJobError),
  };
}
