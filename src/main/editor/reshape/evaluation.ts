import { compose, invert, mapPoint, mapRect, scaling } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import { UNIT } from '#shared/displayed-frame';
import { FACE_OVAL, type FaceGeom } from '#shared/face-geom';
import { percentileMs } from '#shared/preview-perf-metrics';
import type { FaceReshapeKernelId, FaceReshapeProcessParams } from '#shared/process-params';
import type { Point } from '#shared/rect';
import {
  fnv1aHex32,
  resolveReshapeCalibrationVersion,
  type FaceReshapeOptions,
} from '#shared/reshape-engine';
import { warpOf } from '../stages/warp-fields';
import { DEFAULT_RESHAPE_CALIBRATION, FACE_UNITS } from './calibration';
import { reshapeGridSize } from './level-of-detail';
import { BORDER_PINS, planFaces, type FacePlan } from './plan';
import { MAX_DISPLACEMENT } from './quality-guard';

// What the plan of a photo's faces does to one of them, told in figures and without a pixel.

type Options = Pick<
  FaceReshapeOptions,
  'softRadiusScale' | 'multiFaceGuards' | 'reshapeKernel' | 'reshapeEvalLegacy'
> & {
  gridN?: number;
  /** The photo's, of which the measured face is one. */
  allFaces?: readonly FaceGeom[];
};

type Question = [
  width: number,
  height: number,
  face: FaceGeom,
  params: FaceReshapeProcessParams,
  options?: Options,
];

function planOf(...[width, height, face, params, given = {}]: Question): FacePlan | undefined {
  const { gridN, allFaces = [face], ...options } = given;
  const grid = gridN ?? reshapeGridSize(width, height);
  return planFaces({ faces: allFaces, photo: { width, height }, params, grid, options }).find(
    (plan) => allFaces[plan.face.index] === face,
  );
}

export interface ReshapeEvalChainMetrics extends Transmission {
  reshapeKernel: FaceReshapeKernelId;
  gridN: number;
  softRadiusPx: number;
  finalDispScale: number;
  /** What the guard left of the farthest landmark's way. */
  appliedScale: number;
  maxDisplacementPx: number;
  reasons: ('MAX_DISPLACEMENT' | 'CONTROL_TRIANGLE_FOLD')[];
}

/** Null where the sliders leave nothing to move. */
export function evaluateReshapeEvalChainMetrics(...question: Question): ReshapeEvalChainMetrics | null {
  const [width, height, , , options] = question;
  const plan = planOf(...question);
  if (!plan) return null;
  const { source, target } = landmarksOf(plan);
  const toPhoto = compose(invert(plan.face.toFace), scaling({ width, height }, UNIT));
  const toFace = invert(toPhoto);
  const warp = warpOf([plan.field]);
  const from = target.map((point) => mapPoint(toFace, warp(mapPoint(toPhoto, point))));
  const px = plan.face.width / FACE_UNITS;
  const kept = Math.min(plan.demand, MAX_DISPLACEMENT * FACE_UNITS);
  return {
    reshapeKernel: plan.kernel,
    gridN: options?.gridN ?? reshapeGridSize(width, height),
    softRadiusPx: plan.softRadius * px,
    finalDispScale: plan.finalScale,
    appliedScale: kept / plan.demand,
    maxDisplacementPx: kept * px,
    reasons: [
      ...(kept < plan.demand ? (['MAX_DISPLACEMENT'] as const) : []),
      ...(leastAreaRatio(plan) < MIN_AREA_RATIO ? (['CONTROL_TRIANGLE_FOLD'] as const) : []),
    ],
    ...measureTransmission(source, target, achieved(source, target, from)),
  };
}

/** Where each landmark is and where it is wanted, in units of the upright face. */
function landmarksOf({ face: { lx, ly }, shift }: FacePlan) {
  const source = Array.from(lx, (x, i) => ({ x, y: ly[i] }));
  return { source, target: source.map(({ x, y }, i) => ({ x: x + shift.dx[i], y: y + shift.dy[i] })) };
}

/** What shows at a landmark's target came `from` somewhere: that far it was moved. */
export const achieved = (source: readonly Point[], target: readonly Point[], from: readonly Point[]) =>
  source.map(({ x, y }, i) => ({ x: x + target[i].x - from[i].x, y: y + target[i].y - from[i].y }));

export interface Transmission {
  jawShrinkIntended: number;
  jawShrinkAchieved: number;
  midCheekShrinkAchieved: number;
  contourAchievementMean: number;
  handleAchievementMean: number;
}

const JAW = [234, 454] as const;
const MID_CHEEKS = [
  [123, 50, 205, 216],
  [352, 280, 425, 436],
] as const;

/** How much of what was asked of the landmarks has arrived. */
export function measureTransmission(
  source: readonly Point[],
  target: readonly Point[],
  reached: readonly Point[],
): Transmission {
  const shrink = (widthOf: (points: readonly Point[]) => number, to: readonly Point[]) =>
    (widthOf(source) - widthOf(to)) / Math.max(widthOf(source), 1e-6);
  const share = (landmarks: readonly number[]) => {
    const shares = landmarks.flatMap((i) => {
      const [wantedX, wantedY] = [target[i].x - source[i].x, target[i].y - source[i].y];
      const square = wantedX ** 2 + wantedY ** 2;
      if (square < 1e-6) return [];
      const along = (reached[i].x - source[i].x) * wantedX + (reached[i].y - source[i].y) * wantedY;
      return clamp(along / square, -0.5, 1.5);
    });
    return shares.length > 0 ? meanOf(shares) : 0;
  };
  return {
    jawShrinkIntended: shrink(jawWidth, target),
    jawShrinkAchieved: shrink(jawWidth, reached),
    midCheekShrinkAchieved: shrink((points) => widthBetween(points, MID_CHEEKS), reached),
    contourAchievementMean: share(FACE_OVAL),
    handleAchievementMean: share(JAW),
  };
}

export const meanOf = (values: readonly number[]): number =>
  values.reduce((sum, value) => sum + value, 0) / values.length;

export function jawWidth(points: readonly Point[]): number {
  const [left, right] = JAW.map((i) => points[i]);
  return Math.hypot(left.x - right.x, left.y - right.y);
}

/** From the middle of one group of landmarks to that of the other. */
export const widthBetween = (points: readonly Point[], groups: readonly (readonly number[])[]): number => {
  const [left, right] = groups.map((group) => meanOf(group.map((i) => points[i].x)));
  return Math.abs(left - right);
};

const MIN_AREA_RATIO = 0.55;

/** Of the triangles between the face's middle and its contour, the one that keeps the least of its area. */
function leastAreaRatio({ face: { lx, ly }, shift: { dx, dy } }: FacePlan): number {
  const ring = (share: number) =>
    FACE_OVAL.map((i) => ({ x: lx[i] + share * dx[i], y: ly[i] + share * dy[i] }));
  const areas = (points: readonly Point[]) => {
    const [x, y] = [meanOf(points.map((point) => point.x)), meanOf(points.map((point) => point.y))];
    return points.map((a, i) => {
      const b = points[(i + 1) % points.length];
      return (a.x - x) * (b.y - y) - (a.y - y) * (b.x - x);
    });
  };
  const before = areas(ring(0));
  const ratios = areas(ring(1)).map((area, i) => (before[i] === 0 ? 1 : area / before[i]));
  return Math.min(...ratios);
}

/** How much of a slider's way survives to the handles. Null where nothing moves. */
export function measureReshapeEffectiveGain(...question: Question) {
  const plan = planOf(...question);
  if (!plan) return null;
  const { dx, dy } = plan.shift;
  const lengths = Array.from(dx, (x, i) => Math.hypot(x, dy[i]) / FACE_UNITS);
  const { mlsIntentScale } = DEFAULT_RESHAPE_CALIBRATION;
  const guardAppliedScale = Math.min(1, (MAX_DISPLACEMENT * FACE_UNITS) / plan.demand);
  return {
    calibrationVersion: resolveReshapeCalibrationVersion(question[4] ?? {}),
    peakDispByFaceWidth: percentileMs(lengths, 100),
    p95DispByFaceWidth: percentileMs(lengths, 95),
    guardAppliedScale,
    prepDispScale: mlsIntentScale,
    mlsIntentScale,
    chainGainEstimate: mlsIntentScale * guardAppliedScale,
  };
}

/** All that a kernel needs to bend a face, in the photo's pixels; point lists are (x, y) pairs. */
export interface ReshapeControlField {
  fieldId: 'H0';
  fieldHash: string;
  width: number;
  height: number;
  src: number[];
  dst: number[];
  role: ('move' | 'pin' | 'boundaryPin')[];
  landmarkSrc: number[];
  landmarkDst: number[];
  roi: Record<'rx0' | 'ry0' | 'rx1' | 'ry1', number>;
}

export function buildReshapeControlFieldH0(...question: Question): ReshapeControlField | null {
  const [width, height] = question;
  const plan = planOf(...question);
  if (!plan) return null;
  const toPhoto = invert(plan.face.toFace);
  const flat = (points: readonly Point[]) =>
    points.flatMap((point) => {
      const { x, y } = mapPoint(toPhoto, point);
      return [x, y];
    });
  const { cqX, cqY, cpX, cpY, count } = plan.handles;
  const { source, target } = landmarksOf(plan);
  const payload = {
    width,
    height,
    src: flat(Array.from(cqX, (x, i) => ({ x, y: cqY[i] }))),
    dst: flat(Array.from(cpX, (x, i) => ({ x, y: cpY[i] }))),
    landmarkSrc: flat(source),
    landmarkDst: flat(target),
  };
  const region = mapRect(toPhoto, plan.region);
  return {
    fieldId: 'H0',
    fieldHash: hashControlFieldPayload(payload),
    ...payload,
    role: Array.from(cqX, (x, i) => {
      if (i >= count - BORDER_PINS) return 'boundaryPin';
      return x === cpX[i] && cqY[i] === cpY[i] ? 'pin' : 'move';
    }),
    roi: {
      rx0: clamp(region.x, 0, width),
      ry0: clamp(region.y, 0, height),
      rx1: clamp(region.x + region.width, 0, width),
      ry1: clamp(region.y + region.height, 0, height),
    },
  };
}

/** The same for equal geometry, whoever built it. */
export const hashControlFieldPayload = ({
  width,
  height,
  src,
  dst,
  landmarkSrc,
  landmarkDst,
}: Pick<ReshapeControlField, 'width' | 'height' | 'src' | 'dst' | 'landmarkSrc' | 'landmarkDst'>): string =>
  fnv1aHex32(JSON.stringify([width, height, src, dst, landmarkSrc, landmarkDst]));
