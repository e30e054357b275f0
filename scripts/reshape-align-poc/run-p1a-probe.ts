import { join } from 'node:path';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import { folderInRoot, REFERENCE_ASSET, setting, writeReport } from '../reshape-workspace';
import { openGold, percent, probe, told } from './probe';

const CASES = { p1a_transmit: false, legacy_d14e: true };

/** Today's calibration beside that of edits from before there was a choice. */
export async function run() {
  const image = setting('ALIGN_POC_IMAGE') ?? REFERENCE_ASSET;
  const portrait = await openGold(image, 'missing gold');
  const folder = await folderInRoot('align-poc', 'P1a-transmit');
  const cases: Record<string, object> = {};
  for (const [name, reshapeEvalLegacy] of Object.entries(CASES)) {
    const { faceRoiMeanAbs, geometry } = await probe(portrait, { folder, name }, { reshapeEvalLegacy });
    cases[name] = { faceRoiMeanAbs, geometry };
    const { jawShrinkAchieved, contourAchievementMean, softRadiusPx, finalDispScale } = geometry ?? {};
    console.log(
      `${name} jaw% ${told(percent(jawShrinkAchieved), 2, '0')} contour ${told(contourAchievementMean, 3, '0')}`,
      `softPx ${told(softRadiusPx, 1, '0')} faceRoi ${faceRoiMeanAbs.toFixed(5)} finalScale ${told(finalDispScale, 3, '0')}`,
    );
  }
  const path = join(folder, 'P1a-metrics.json');
  await writeReport(path, { calibrationVersion: RESHAPE_CALIBRATION_VERSION, image, cases });
  console.log(`wrote ${path}`);
}
