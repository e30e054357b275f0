import { join } from 'node:path';
import type { FaceReshapeKey } from '#shared/process-params';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import { KERNEL, openRuns, percentage, rounded } from './reshape-runs';
import { writeReport } from './reshape-workspace';

const PRESETS: Record<string, FaceReshapeKey[]> = {
  slimFace100: ['slimFace'],
  slimJaw100: ['slimJaw'],
  smallHead100: ['smallHead'],
  face_jaw: ['slimFace', 'slimJaw'],
  face_head: ['slimFace', 'smallHead'],
  jaw_head: ['slimJaw', 'smallHead'],
  all3: ['slimFace', 'slimJaw', 'smallHead'],
  face_jaw_cheek_temple_head: ['slimFace', 'slimJaw', 'slimCheekbone', 'slimTemple', 'smallHead'],
};

/** What the sliders for the face's shape do together. */
export async function run() {
  const today = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  const { asset, width, height, faces, folder, apply } = await openRuns(today);
  const calibrationVersion = RESHAPE_CALIBRATION_VERSION;
  console.log(
    `[param-ablation] asset=${asset} ${width}x${height} faces=${faces} kernel=${KERNEL} cal=${calibrationVersion}`,
  );
  const rows = [];
  for (const [key, sliders] of Object.entries(PRESETS)) {
    const { metrics, outPath } = await apply(key, Object.fromEntries(sliders.map((slider) => [slider, 1])));
    const row = {
      key,
      jawPct: percentage(metrics?.jawShrinkAchieved),
      jawIntendedPct: percentage(metrics?.jawShrinkIntended),
      contourAch: rounded(metrics?.contourAchievementMean, 3),
      appliedScale: metrics?.appliedScale,
      finalDispScale: metrics?.finalDispScale,
      reasons: metrics?.reasons ?? [],
      outPath,
    };
    rows.push(row);
    const [jaw, intent] = [row.jawPct, row.jawIntendedPct].map((value) => String(value).padStart(6));
    const reasons = row.reasons.join() || '-';
    console.log(
      `${key.padEnd(28)} jaw%=${jaw} intent%=${intent} contour=${row.contourAch} reasons=${reasons}`,
    );
  }
  const generatedAt = new Date().toISOString();
  const summary = { generatedAt, asset, calibrationVersion, kernel: KERNEL, rows };
  await writeReport(join(folder, 'summary.json'), summary);
  console.log(`wrote ${folder}`);
}
