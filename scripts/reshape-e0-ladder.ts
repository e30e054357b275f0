import { join } from 'node:path';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import { KERNEL, openRuns, percentage, rounded } from './reshape-runs';
import { writeReport } from './reshape-workspace';

const OPS = [
  { operator: 'slimJaw', oursKey: 'slimJaw' },
  { operator: 'smallFace', oursKey: 'smallHead' },
] as const;
const INTENTS = [0, 0.25, 0.5, 0.75, 1];

/** How a slider's effect grows along its way, and how much of it arrives. */
export async function run() {
  const { asset, width, height, folder, apply } = await openRuns('e0-d15s');
  const calibrationVersion = RESHAPE_CALIBRATION_VERSION;
  console.log(`[e0-ladder] asset=${asset} ${width}x${height} cal=${calibrationVersion} out=${folder}`);
  const rows = [];
  for (const { operator, oursKey } of OPS) {
    for (const intent of INTENTS) {
      const key = `${operator}_${String(Math.round(100 * intent)).padStart(3, '0')}`;
      const { metrics, gain, outPath } = await apply(key, { [oursKey]: intent });
      const row = {
        ...{ key, operator, oursKey, intent },
        jawPct: percentage(metrics?.jawShrinkAchieved),
        midCheekPct: percentage(metrics?.midCheekShrinkAchieved),
        contourAch: rounded(metrics?.contourAchievementMean, 3),
        appliedScale: metrics?.appliedScale ?? null,
        reasons: metrics?.reasons ?? [],
        telemetry: gain && {
          peakDispByFaceWidth: rounded(gain.peakDispByFaceWidth, 4),
          p95DispByFaceWidth: rounded(gain.p95DispByFaceWidth, 4),
          chainGainEstimate: rounded(gain.chainGainEstimate, 4),
          guardAppliedScale: rounded(gain.guardAppliedScale, 4),
          prepDispScale: rounded(gain.prepDispScale, 4),
          mlsIntentScale: gain.mlsIntentScale,
        },
        outPath,
      };
      rows.push(row);
      const [jaw, cheeks] = [row.jawPct, row.midCheekPct].map((value) => String(value).padStart(6));
      const peak = row.telemetry?.peakDispByFaceWidth ?? '-';
      console.log(`${key.padEnd(18)} jaw%=${jaw} mid%=${cheeks} peak/fw=${peak}`);
    }
  }
  await writeReport(join(folder, 'summary.json'), {
    generatedAt: new Date().toISOString(),
    protocol: 'e0-same-intent-ladder',
    ...{ asset, calibrationVersion, kernel: KERNEL },
    casesFile: 'eval/reshape-gold/e0-reference-align-cases.json',
    rows,
  });
  console.log(`wrote ${folder}`);
}
