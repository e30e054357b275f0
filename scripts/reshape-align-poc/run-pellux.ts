import { join } from 'node:path';
import { folderInRoot, REFERENCE_ASSET, setting, writeReport } from '../reshape-workspace';
import { landmarkWidth, LONG_EDGE, openGold, probe, ZERO } from './probe';

const CASES = {
  A_face1: { ...ZERO, slimFace: 1 },
  A_jaw1: { ...ZERO, slimJaw: 1 },
  A_both1: { ...ZERO, slimFace: 1, slimJaw: 1 },
};

/** The product as it is: what a slimmer face and jaw change in the picture. */
export async function run() {
  const image = setting('ALIGN_POC_IMAGE') ?? REFERENCE_ASSET;
  const portrait = await openGold(image);
  const folder = await folderInRoot('align-poc');
  const jawWidthRefPx = landmarkWidth(portrait);
  const cases: Record<string, object> = {};
  for (const [name, sliders] of Object.entries(CASES)) {
    const { faceRoiMeanAbs, fullMeanAbs, geometry } = await probe(
      portrait,
      { folder, name, quality: 92 },
      {},
      sliders,
    );
    const { appliedScale = 1, maxDisplacementPx = 0, reasons = [] } = geometry ?? {};
    cases[name] = { faceRoiMeanAbs, fullMeanAbs, jawWidthRefPx, appliedScale, maxDisplacementPx, reasons };
    console.log(
      `${name} faceRoi ${faceRoiMeanAbs.toFixed(5)} applied ${appliedScale.toFixed(3)} maxDisp ${maxDisplacementPx.toFixed(1)}`,
    );
  }
  const path = join(folder, 'A-pellux-metrics.json');
  const { width, height } = portrait;
  const engine = 'pellux-production-mlsRigid';
  await writeReport(path, { image, width, height, longEdge: LONG_EDGE, engine, cases });
  console.log(`wrote ${path}`);
}
