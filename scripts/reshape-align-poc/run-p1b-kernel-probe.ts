import { join } from 'node:path';
import { DEFAULT_FACE_RESHAPE_KERNEL, type FaceReshapeKernelId } from '#shared/process-params';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import { folderInRoot, REFERENCE_ASSET, writeReport } from '../reshape-workspace';
import { cellName, imagesSetting, openGold, percent, probe, told, type Cell } from './probe';

export const KERNELS: readonly FaceReshapeKernelId[] = ['mlsRigid', 'mlsSimilarity', 'tpsRegularized'];

/** Which kernel carries most of what is asked for. */
export async function run() {
  const images: Record<string, { cells: Record<string, object>; delta?: ReturnType<typeof deltaOf> }> = {};
  const folder = await folderInRoot('align-poc', 'P1b-kernel');
  for (const asset of imagesSetting([REFERENCE_ASSET, 'complex-bg-01.jpg'])) {
    const portrait = await openGold(asset, `missing ${asset}`);
    const cells: Partial<Record<FaceReshapeKernelId, Pick<Cell, 'faceRoiMeanAbs' | 'geometry'>>> = {};
    for (const reshapeKernel of KERNELS) {
      const to = { folder, name: cellName(asset, reshapeKernel) };
      const { faceRoiMeanAbs, geometry } = await probe(portrait, to, { reshapeKernel });
      cells[reshapeKernel] = { faceRoiMeanAbs, geometry };
      const { jawShrinkAchieved, contourAchievementMean, midCheekShrinkAchieved } = geometry ?? {};
      console.log(
        `${asset} ${reshapeKernel} jaw% ${told(percent(jawShrinkAchieved), 2, '0')} contour ${told(contourAchievementMean, 3, '0')}`,
        `midCheek% ${told(percent(midCheekShrinkAchieved), 2, '0')} faceRoi ${faceRoiMeanAbs.toFixed(5)}`,
      );
    }
    images[asset] = { cells, delta: deltaOf(cells.mlsRigid!, cells.mlsSimilarity!) };
  }

  const gain = images[REFERENCE_ASSET]?.delta?.faceRoi_sim_over_rigid;
  const summary = gain === undefined ? {} : { decisionHint: kernelHint(gain), faceRoi_sim_over_rigid: gain };
  if (summary.decisionHint) console.log(`HINT: ${summary.decisionHint}`);
  const path = join(folder, 'P1b-metrics.json');
  const calibrationVersion = RESHAPE_CALIBRATION_VERSION;
  const defaultKernel = DEFAULT_FACE_RESHAPE_KERNEL;
  await writeReport(path, { phase: 'P1-B', calibrationVersion, defaultKernel, images, summary });
  console.log(`wrote ${path}`);
}

type Measured = Pick<Cell, 'faceRoiMeanAbs' | 'geometry'>;

function deltaOf(rigid: Measured, similarity: Measured) {
  if (!rigid.geometry || !similarity.geometry) return undefined;
  return {
    jawShrink_sim_minus_rigid: similarity.geometry.jawShrinkAchieved - rigid.geometry.jawShrinkAchieved,
    contour_sim_minus_rigid:
      similarity.geometry.contourAchievementMean - rigid.geometry.contourAchievementMean,
    faceRoi_sim_over_rigid: similarity.faceRoiMeanAbs / Math.max(rigid.faceRoiMeanAbs, 1e-9),
  };
}

function kernelHint(gain: number): string {
  if (gain >= 1.25)
    return 'Similarity ≥25% faceRoi vs Rigid under d14-f → recommend enabling as trial default after subjective; Rigid stays rollback';
  return gain >= 1.1
    ? 'Similarity clear ROI/contour gain → keep flag; subjective blind before default switch'
    : 'Similarity not clearly better on this gold → keep default mlsRigid';
}
