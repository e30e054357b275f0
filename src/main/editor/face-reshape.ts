import { warpFrame, type WarpField } from '#pellux-native';
import { FACE_OVAL, type FaceGeom } from '#shared/face-geom';
import type { FaceReshapeProcessParams } from '#shared/process-params';
import type { FaceReshapeOptions, FaceReshapePerfReport } from '#shared/reshape-engine';
import { reshapeGridSizeForLod } from './reshape/level-of-detail';
import { planFaceReshape, type PlanRequest } from './reshape/plan';
import { rememberPlans } from './reshape/plan-cache';
import { ellipseIn } from './reshape/support-mask';
import { applyVacancyNarrowbandFill } from './reshape/vacancy-fill';
import { AS_FOUND, carryFurther } from './stages/carry';
import { warpOf } from './stages/warp-fields';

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
  if (bent !== rgb && isVacancyFillRequested(options)) fillVacancies(bent, rgb, width, height, faces, fields);
  const applyMs = fields.length > 0 ? performance.now() - plannedAt : 0;
  lastReport = { lod, grid, prepareMs: plannedAt - start, applyMs, cacheHit: cacheHit && fields.length > 0 };
  return bent;
}

export const PRODUCT_DEFAULT_VACANCY_FILL = false;
export const isVacancyFillRequested = ({ debugVacancyFill }: FaceReshapeOptions = {}): boolean =>
  debugVacancyFill ?? PRODUCT_DEFAULT_VACANCY_FILL;

function fillVacancies(
  bent: Float32Array,
  rgb: Float32Array,
  width: number,
  height: number,
  faces: readonly FaceGeom[],
  fields: readonly WarpField[],
) {
  const carry = carryFurther(AS_FOUND, warpOf(fields));
  for (const { landmarks } of faces) {
    const contourOf = (points: Float32Array) =>
      FACE_OVAL.map((i) => ({ x: points[2 * i] * width, y: points[2 * i + 1] * height }));
    const contour = { before: contourOf(landmarks), after: contourOf(carry.points(landmarks)) };
    const { cx, cy, rx, ry } = ellipseIn(contour.before);
    applyVacancyNarrowbandFill(
      { rgb: bent, width, height },
      { rgb, width, height },
      { x: cx - 1.2 * rx, y: cy - 1.2 * ry, width: 2.4 * rx, height: 2.4 * ry },
      { x: cx, y: cy },
      contour,
      0.3 * rx,
      2 * rx,
      { minSpokeDispPx: 0.01 * rx, visibilityGate: true },
    );
  }
}
