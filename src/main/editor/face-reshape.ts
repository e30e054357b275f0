import { warpFrame, type WarpField } from '#pellux-native';
import type { FaceGeom } from '#shared/face-geom';
import type { FaceReshapeProcessParams } from '#shared/process-params';
import type { FaceReshapeOptions, FaceReshapePerfReport } from '#shared/reshape-engine';
import { reshapeGridSizeForLod } from './reshape/level-of-detail';
import { planFaceReshape, type PlanRequest } from './reshape/plan';
import { rememberPlans } from './reshape/plan-cache';

let lastReport: FaceReshapePerfReport | null = null;
export const getLastFaceReshapePerfReport = () => lastReport;
export const noteFaceReshapePerf = (report: FaceReshapePerfReport) => void (lastReport = report);

const plans = rememberPlans((request: PlanRequest) => Promise.resolve(planFaceReshape(request)));

/**
 * Gives the faces of a whole picture another shape. Where that moves nothing, it answers the very pixels that it was
 * given, which it only reads.
 */
export async function applyFaceReshape(
  rgb: Float32Array,
  width: number,
  height: number,
  faces: readonly FaceGeom[],
  params: FaceReshapeProcessParams,
  gridN?: number,
  options: FaceReshapeOptions = {},
): Promise<Float32Array> {
  const start = performance.now();
  const lod = options.reshapePreviewLod ?? 'quality';
  const grid = gridN ?? reshapeGridSizeForLod(width, height, lod);
  const request = { faces, photo: { width, height }, params, grid, options };
  const cacheHit = plans.has(request);
  const fields: readonly WarpField[] = width > 0 && height > 0 ? await plans.planFor(request) : [];
  const plannedAt = performance.now();
  const bent = fields.length > 0 ? await warpFrame(rgb, width, height, fields) : rgb;
  const applyMs = fields.length > 0 ? performance.now() - plannedAt : 0;
  lastReport = { lod, grid, prepareMs: plannedAt - start, applyMs, cacheHit: cacheHit && fields.length > 0 };
  return bent;
}
