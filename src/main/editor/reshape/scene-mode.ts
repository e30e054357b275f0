import { clamp } from '#shared/clamp';
import { FACE_SHAPE_PRESET_KEYS } from '#shared/face-shape-presets';
import type { FaceReshapeKey, FaceReshapeProcessParams } from '#shared/process-params';
import { applyComboCap, scaled } from './calibration';
import { coupledSmallHead } from './operators';

/** A face by its place in the photo, in one unit both ways, and how far its nose lies off its middle. */
export interface SceneFace {
  x: number;
  y: number;
  width: number;
  yawProxy: number;
}

export type SceneMode =
  'single-isolated' | 'single-with-bystanders' | 'multi-separated' | 'multi-overlapping' | 'low-confidence';

/** Below this share of the photo's long edge, landmarks are a guess. */
const TINY = 0.025;
/** Between the middles of two faces, in face widths: nearer ones share their surroundings. */
const APART = 1.3;

const distanceOf = (a: SceneFace, b: SceneFace) =>
  (2 * Math.hypot(a.x - b.x, a.y - b.y)) / Math.max(a.width + b.width, 1e-6);

/** Each picture is judged by itself, so that a file never depends on the one before it. */
export function classifyReshapeSceneMode(
  warped: readonly SceneFace[],
  others: readonly SceneFace[],
  longEdge: number,
): SceneMode {
  if (warped.length > 1) {
    const isClose = warped.some((a, i) => warped.slice(i + 1).some((b) => distanceOf(a, b) < APART));
    return isClose ? 'multi-overlapping' : 'multi-separated';
  }
  const [face] = warped;
  if (face.width < TINY * longEdge) return 'low-confidence';
  return others.some(({ width }) => width > face.width / 4) ? 'single-with-bystanders' : 'single-isolated';
}

const STRENGTH: Record<SceneMode, number> = {
  'single-isolated': 1,
  'single-with-bystanders': 1,
  'multi-separated': 0.85,
  'multi-overlapping': 0.72,
  'low-confidence': 0.45,
};
export const sceneModeStrengthScale = (mode: SceneMode): number => STRENGTH[mode];
export const sceneModeNeedsMultiFaceCompress = (mode: SceneMode): boolean => mode.startsWith('multi');

/** In a group, sliders go up to here unchanged, and the rest of their way only up to the soft maximum. */
export const MULTI_FACE_SHAPE_CEILING = { slimFace: 0.55, slimJaw: 0.55, smallHead: 0.5 };
export const MULTI_FACE_SHAPE_SOFT_MAX = { slimFace: 0.72, slimJaw: 0.72, smallHead: 0.66 };

export const softCompressShapeValue = (value: number, ceiling: number, softMaximum: number): number =>
  value <= ceiling ? value : ceiling + ((value - ceiling) * (softMaximum - ceiling)) / (1 - ceiling);

export function compressMultiFaceShapeParams(sliders: FaceReshapeProcessParams): FaceReshapeProcessParams {
  const compressed = { ...sliders };
  for (const key of Object.keys(MULTI_FACE_SHAPE_CEILING) as (keyof typeof MULTI_FACE_SHAPE_CEILING)[]) {
    compressed[key] = softCompressShapeValue(
      sliders[key],
      MULTI_FACE_SHAPE_CEILING[key],
      MULTI_FACE_SHAPE_SOFT_MAX[key],
    );
  }
  return compressed;
}

/** Less where faces crowd each other: what one gives up, the other would have to fill. */
export function multiFaceProximityScale(faces: readonly SceneFace[]): number {
  const distances = faces.flatMap((a, i) => faces.slice(i + 1).map((b) => distanceOf(a, b)));
  return 1 - 0.35 * clamp(1 - Math.min(...distances, Infinity) / 1.6, 0, 1);
}

const TILT_SENSITIVE: readonly FaceReshapeKey[] = FACE_SHAPE_PRESET_KEYS.filter(
  (key) => key !== 'foreheadHeight',
);

/** Of a turned head, one cheek hides: pulls on its contour would show on the other alone. */
export const faceTiltShapeScale = ({ yawProxy }: SceneFace): number =>
  1 - clamp(0.9 * (Math.abs(yawProxy) - 0.05), 0, 0.4);

/** What is left of a face's sliders in its scene. Those of eyes, nose, mouth and brows always pass. */
export function applyMultiFaceReshapeGuards(
  sliders: FaceReshapeProcessParams,
  face: SceneFace,
  scene: { mode: SceneMode; proximity: number },
  { legacyHeadCouple = false } = {},
): FaceReshapeProcessParams {
  const compressed = sceneModeNeedsMultiFaceCompress(scene.mode)
    ? compressMultiFaceShapeParams(sliders)
    : sliders;
  const apart = scaled(
    compressed,
    FACE_SHAPE_PRESET_KEYS,
    scene.proximity * sceneModeStrengthScale(scene.mode),
  );
  if (legacyHeadCouple) apart.smallHead = coupledSmallHead(apart.slimFace, apart.smallHead);
  return applyComboCap(scaled(apart, TILT_SENSITIVE, faceTiltShapeScale(face))).params;
}
