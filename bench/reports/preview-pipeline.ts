import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { arch, cpus, platform, release, tmpdir, totalmem } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { gradeMetricsAttributionOk, summarizeDurations } from '#shared/preview-perf-metrics';
import type { ProcessParams } from '#shared/process-params';
import { getDefaultParams, openPreview, renderPreview } from '../../src/main/editor/preview-session';
import { lastGradeToRgbaMetrics } from '../../src/main/editor/render-common';
import { samplePreviewMemory } from '../../src/main/machine-handlers';

const { env } = process;
const edge = Number(env.PREVIEW_BENCH_EDGE || 1920);
const rounds = Number(env.PREVIEW_BENCH_ROUNDS || 12);
const warmup = Number(env.PREVIEW_BENCH_WARMUP || 3);

/** The edit of each measured render; null stands for those that only warm up. */
const SCENARIOS: Record<string, (round: number | null) => Partial<ProcessParams>> = {
  'S1-basic-grade': (round) => ({ exposure: ((round ?? 0) % 5) * 0.05 }),
  'S4-whiten': (round) => ({
    contrast: 0.2,
    skinRetouchStrength: 0.5,
    skinWhitenStrength: round === null ? 0 : 0.2 + (round % 4) * 0.05,
  }),
  'S5-reshape': (round) => ({ contrast: 0.2, slimFace: round === null ? 0 : 0.2 + (round % 4) * 0.05 }),
};
const asked = env.PREVIEW_BENCH_SCENARIO ?? '';
const scenario = asked in SCENARIOS ? asked : 'S1-basic-grade';

export async function run() {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-bench-'));
  try {
    const photo = env.PREVIEW_BENCH_IMAGE || (await plainPhoto(join(folder, 'photo.jpg')));
    const { width, height } = await openPreview(photo, edge);
    const render = (round: number | null) =>
      renderPreview({ ...getDefaultParams(), ...SCENARIOS[scenario](round) });
    for (let i = 0; i < warmup; i++) await render(null);
    const durations: number[] = [];
    for (let i = 0; i < rounds; i++) {
      const start = performance.now();
      await render(i);
      durations.push(performance.now() - start);
    }

    const lastMetrics = lastGradeToRgbaMetrics();
    const report = {
      timestamp: new Date().toISOString(),
      gitCommit: env.GIT_COMMIT ?? '',
      platform: platform(),
      arch: arch(),
      osVersion: release(),
      cpuModel: cpus()[0]?.model,
      logicalCores: cpus().length,
      totalMemoryBytes: totalmem(),
      sourceSha256: createHash('sha256').update(readFileSync(photo)).digest('hex'),
      sourceSize: { width, height },
      previewEdge: Math.max(width, height),
      scenario,
      warmup,
      stats: summarizeDurations(durations),
      lastMetrics,
      stagesAddUp: lastMetrics && gradeMetricsAttributionOk(lastMetrics),
      memory: samplePreviewMemory(),
    };
    const text = JSON.stringify(report, null, 2);
    if (env.PREVIEW_BENCH_OUT) writeFileSync(env.PREVIEW_BENCH_OUT, text);
    else console.log(text);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function plainPhoto(path: string): Promise<string> {
  const width = Math.max(edge, 1920);
  const background = { r: 90, g: 120, b: 160 };
  await sharp({ create: { width, height: Math.round((width * 2) / 3), channels: 3, background } })
    .jpeg({ quality: 90 })
    .toFile(path);
  return path;
}
