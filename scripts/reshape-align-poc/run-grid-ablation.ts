import { join } from 'node:path';
import { reshapeGridSize } from '../../src/main/editor/reshape/level-of-detail';
import { folderInRoot, REFERENCE_ASSET, type Portrait, writeReport } from '../reshape-workspace';
import { cellName, imagesSetting, LONG_EDGE, openGold, percent, probe, told, type Cell } from './probe';

const SOFT = [
  { id: 'S1', softLabel: 'softOn', softRadiusScale: 1 },
  { id: 'S0', softLabel: 'softOff', softRadiusScale: 0 },
];

export function gridVariants(base: number) {
  const dense = Math.min(320, Math.max(2 * base, base + 64));
  return [
    { id: 'G0', gridLabel: `prod(${base})`, gridN: base },
    { id: 'G1', gridLabel: `dense(${dense})`, gridN: dense },
    { id: 'G2', gridLabel: 'force256', gridN: 256 },
  ];
}

/** How much a denser grid or sharper handles would add. */
export async function run() {
  const images: Record<string, Awaited<ReturnType<typeof ablate>>> = {};
  const folder = await folderInRoot('align-poc', 'P05a-grid-ablation');
  for (const asset of imagesSetting([REFERENCE_ASSET, 'collar-01.jpg']))
    images[asset] = await ablate(asset, await openGold(asset), folder);

  const gapRecoveryRatio = images[REFERENCE_ASSET]?.vsPhase0Clue?.gapRecoveryRatio;
  const summary =
    gapRecoveryRatio === undefined ? {} : { decisionHint: gridHint(gapRecoveryRatio), gapRecoveryRatio };
  const path = join(folder, 'P05a-metrics.json');
  await writeReport(path, {
    phase: 'P0.5a',
    params: { slimFace: 1, slimJaw: 1 },
    longEdge: LONG_EDGE,
    engine: 'pellux-production-mlsRigid',
    note: 'Same shift+guards+MLS path; only gridN and softRadiusScale vary.',
    images,
    summary,
  });
  console.log(`wrote ${path}`);
  if (summary.decisionHint) console.log(`HINT: ${summary.decisionHint}`);
}

async function ablate(asset: string, portrait: Portrait, folder: string) {
  const { width, height } = portrait;
  const defaultGrid = reshapeGridSize(width, height);
  const cells: Record<string, Cell & { gridLabel: string; softLabel: string }> = {};
  for (const { id: grid, gridLabel, gridN } of gridVariants(defaultGrid)) {
    for (const { id: soft, softLabel, softRadiusScale } of SOFT) {
      const id = `${grid}_${soft}`;
      const options = { gridN, softRadiusScale };
      const cell = await probe(portrait, { folder, name: cellName(asset, id) }, options);
      cells[id] = { gridLabel, softLabel, ...options, ...cell };
      const { jawShrinkAchieved, contourAchievementMean, softRadiusPx, finalDispScale } = cell.geometry ?? {};
      console.log(
        `${asset} ${id} jawAch% ${told(percent(jawShrinkAchieved), 2, 'n/a')} contourAch ${told(contourAchievementMean, 3, 'n/a')}`,
        `faceRoi ${cell.faceRoiMeanAbs.toFixed(5)} softPx ${told(softRadiusPx, 1, 'n/a')} finalScale ${told(finalDispScale, 3, 'n/a')}`,
      );
    }
  }
  return { width, height, defaultGrid, cells, vsPhase0Clue: clueOf(cells.G0_S1, cells.G1_S0) };
}

/** What a thin plate over simpler handles once changed in the reference picture. */
const PHASE0_B = 0.171;

function clueOf(product: Cell, best: Cell) {
  if (!product.geometry || !best.geometry) return undefined;
  const [gap, left] = [product, best].map(({ faceRoiMeanAbs }) => Math.max(0, PHASE0_B - faceRoiMeanAbs));
  return {
    phase0B_faceRoi: PHASE0_B,
    G0_S1_faceRoi: product.faceRoiMeanAbs,
    bestDenseSoftOff_faceRoi: best.faceRoiMeanAbs,
    gapRecoveryRatio: gap > 1e-6 ? (gap - left) / gap : 0,
    jawShrink_G0_S1: product.geometry.jawShrinkAchieved,
    jawShrink_best: best.geometry.jawShrinkAchieved,
    contourAch_G0_S1: product.geometry.contourAchievementMean,
    contourAch_best: best.geometry.contourAchievementMean,
  };
}

function gridHint(recovered: number): string {
  if (recovered >= 0.6)
    return 'EVAL_CHAIN_DOMINANT: dense+softOff recovered ≥60% of Phase0 B gap → P1 prioritize grid/soft before kernel swap';
  return recovered >= 0.3
    ? 'MIXED: eval chain explains part of gap; still run P0.5b same-field kernels'
    : 'KERNEL_STILL_LIKELY: densifying/soft-off recovers <30% of Phase0 B gap → keep P0.5b kernel bake-off';
}
