import { faceLandmarkCount, type FaceGeom } from '#shared/face-geom';
import type { Size } from '#shared/rect';
import { between, distance, keepOff, meshPoints, type Feature } from './findings/face-features';

const L_EYE_OUT = 33;
const L_EYE_IN = 133;
const L_EYE_TOP = 159;
const L_EYE_BOT = 145;
const R_EYE_OUT = 263;
const R_EYE_IN = 362;
const R_EYE_TOP = 386;
const R_EYE_BOT = 374;
const MOUTH_L = 61;
const MOUTH_R = 291;
const NOSE_ALA_L = 98;
const NOSE_ALA_R = 327;
const BROWS = [
  [70, 63, 105, 66, 107, 55, 65, 52, 53, 46],
  [300, 293, 334, 296, 336, 285, 295, 282, 283, 276],
];

/** An eye is felt this many of its radii around its centre. */
const FEATHER_EYE_HI = 1.6;
const MESH_POINTS = 468;

export const hasMesh = (face: FaceGeom): boolean => faceLandmarkCount(face) >= MESH_POINTS;

/** How much of its treatment skin keeps near eyes, brows, lips and nostrils: 0 at each of them, 1 away from all. */
export function buildFacialFeatureMask(
  faces: readonly FaceGeom[],
  width: number,
  height: number,
): Float32Array {
  const mask = new Float32Array(width * height).fill(1);
  for (const face of faces.filter(hasMesh))
    keepOff(mask, { width, height }, featuresOf(face, { width, height }));
  return mask;
}

function featuresOf(face: FaceGeom, grid: Size): Feature[] {
  const at = (...indices: number[]) => meshPoints(face, grid, indices);
  const eyes = [at(L_EYE_OUT, L_EYE_IN, L_EYE_TOP, L_EYE_BOT), at(R_EYE_OUT, R_EYE_IN, R_EYE_TOP, R_EYE_BOT)];
  const eyeWidth = Math.max(...eyes.map(([outer, inner]) => distance(outer, inner)));
  return [
    ...eyes.map(([outer, inner, top, bottom]) => ({
      path: [between(between(outer, inner), between(top, bottom))],
      reach: FEATHER_EYE_HI * 0.95 * 0.6 * distance(outer, inner),
    })),
    ...BROWS.map((arc) => ({ path: at(...arc), closed: true, reach: 0.35 * eyeWidth })),
    { path: at(MOUTH_L, MOUTH_R), reach: 0.6 * eyeWidth },
    ...at(NOSE_ALA_L, NOSE_ALA_R).map((wing) => ({ path: [wing], reach: 0.3 * eyeWidth })),
  ];
}
