import { clamp } from '#shared/clamp';
import {
  extractFaceReshapeParams,
  type FaceReshapeKey,
  type FaceReshapeProcessParams,
} from '#shared/process-params';
import { smoothstep } from '#shared/ramps';
import { LEGACY_RESHAPE_CALIBRATION_VERSION, RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';

export {
  LEGACY_RESHAPE_CALIBRATION_VERSION,
  RESHAPE_CALIBRATION_VERSION,
  RESHAPE_ENGINE_VERSION,
} from '#shared/reshape-engine';

/** All lengths of the engine are told in shares of the face's width, which counts as this many. */
export const FACE_UNITS = 100;

/** What turns sliders into displacements. Once released it never changes: edits name the one that they were made with. */
export interface ReshapeCalibration {
  version: string;
  /** From a slider's magnitude to the share of its full effect. */
  response(intent: number): number;
  /** What a slider's full effect is, as a share of the face's width. */
  operatorGain: Readonly<
    Record<'slimFace' | 'slimJaw' | 'slimCheekbone' | 'slimTemple' | 'smallHead', number>
  >;
  /** How much of a landmark's displacement its handle takes. */
  mlsIntentScale: number;
  /** Below this distance a handle pulls no harder. */
  softRadius(faceWidth: number, contourDisplacement: number, scale: number): number;
  /** Where the map would fold, only that place gives way, not the whole face. */
  repairsLocally: boolean;
}

export const reshapeResponse = (t: number): number => t * (0.82 + 0.18 * (1 - t));
export const reshapeResponseAtFull = (): number => reshapeResponse(1);

/** Rises all the way, even when the headroom near the slider's end is taken off. */
export const reshapeResponseCommercial = (t: number): number => t * (1 + 0.1 * (1 - t));

export const reshapeMlsSoftRadius = (faceWidth: number): number => Math.max(2, 0.04 * faceWidth);

/** Small, so that a handle's own place arrives where it should. */
export const computeMlsSoftRadiusPx = (
  faceWidth: number,
  _contourDisplacement: number,
  scale: number,
): number => 0.015 * faceWidth * scale;

export const DEFAULT_RESHAPE_CALIBRATION: ReshapeCalibration = {
  version: RESHAPE_CALIBRATION_VERSION,
  response: reshapeResponseCommercial,
  operatorGain: { slimFace: 0.24, slimJaw: 0.26, slimCheekbone: 0.16, slimTemple: 0.16, smallHead: 0.2 },
  mlsIntentScale: 0.44,
  softRadius: computeMlsSoftRadiusPx,
  repairsLocally: true,
};

/** Of edits that were stored before they named the engine that made them. */
export const LEGACY_RESHAPE_CALIBRATION: ReshapeCalibration = {
  ...DEFAULT_RESHAPE_CALIBRATION,
  version: LEGACY_RESHAPE_CALIBRATION_VERSION,
  response: reshapeResponse,
  softRadius: (faceWidth, contourDisplacement, scale) =>
    scale * Math.max(0.05 * faceWidth, 0.45 * contourDisplacement),
  repairsLocally: false,
};

export function targetDisplacementPx(
  faceWidth: number,
  intent: number,
  operator: keyof ReshapeCalibration['operatorGain'],
  { response, operatorGain }: ReshapeCalibration = DEFAULT_RESHAPE_CALIBRATION,
): number {
  return faceWidth * operatorGain[operator] * response(Math.abs(intent)) * Math.sign(intent);
}

/** Room for the guards near the sliders' ends. */
export const liquifyFullStrengthScale = (first: number, second: number, third = 0): number =>
  1 - 0.6 * clamp(Math.max(first, second, third) - 0.8, 0, 0.2);

/** How much of the face's slimming pulls toward the chin: a light one only takes the cheeks in. */
export const slimFaceApexBlend = (slimFace: number): number => 0.28 * smoothstep(0.15, 0.45, slimFace);

/** At hint strengths a turned head's far cheek moves even less. */
export const lowStrengthFarSideExtra = (strength: number, weight: number): number =>
  1 - 0.7 * (1 - weight) * (1 - clamp((strength - 0.05) / 0.95, 0, 1));

/** How wide the band around the contour is in which the displacement dies away. */
export function reshapeFalloffBandOpts(shapePeak: number) {
  const t = clamp((shapePeak - 0.05) / 0.95, 0, 1);
  return {
    falloffBandScale: 1.15 + 2.85 * t,
    falloffBandMinPx: 3 + 5 * t,
    falloffNeckExtend: 1.1 + 0.65 * t,
  };
}

const COMBO_KEYS = ['slimFace', 'slimJaw', 'smallHead'] as const;
const MAX_COMBO_DEMAND = 2.4;

export const comboShapeDemand = (sliders: Partial<FaceReshapeProcessParams>): number =>
  COMBO_KEYS.reduce((sum, key) => sum + Math.abs(sliders[key] ?? 0), 0);

/** Three sliders that pull the same contour inward must not add up to too much. */
export function applyComboCap(sliders: FaceReshapeProcessParams) {
  const demand = comboShapeDemand(sliders);
  if (demand <= MAX_COMBO_DEMAND) return { params: sliders, capped: false, appliedScale: 1 };
  const appliedScale = MAX_COMBO_DEMAND / demand;
  return { params: scaled(sliders, COMBO_KEYS, appliedScale), capped: true, appliedScale };
}

export function scaled(
  sliders: FaceReshapeProcessParams,
  keys: readonly FaceReshapeKey[],
  factor: number,
): FaceReshapeProcessParams {
  const changed = extractFaceReshapeParams(sliders);
  for (const key of keys) changed[key] *= factor;
  return changed;
}
