import { FACE_OVAL } from '#shared/face-geom';
import {
  extractFaceReshapeParams,
  type FaceReshapeKey,
  type FaceReshapeProcessParams,
} from '#shared/process-params';
import { smoothstep } from '#shared/ramps';
import { DEFAULT_RESHAPE_CALIBRATION, type ReshapeCalibration } from './calibration';
import { EYES, LIPS, MOUTH, NOSE_BASE, NOSE_RIDGE, NOSE_WINGS } from './operator-roles';
import { faceCheekMidX, OPERATORS, type Mesh } from './operators';

export interface LandmarkShift {
  dx: Float32Array;
  dy: Float32Array;
}

const [CROWN, CHIN] = [10, 152];

/** How far each landmark of an upright face is moved by the sliders alone. */
export function computeFaceShapeLandmarkShift(
  lx: Float32Array,
  ly: Float32Array,
  sliders: Partial<FaceReshapeProcessParams>,
  calibration: ReshapeCalibration = DEFAULT_RESHAPE_CALIBRATION,
): LandmarkShift {
  const mesh = meshOf(lx, ly, calibration);
  operate(mesh, sliders, () => true);
  return mesh;
}

/** The same once the contour has been evened out and the top of the head pinned. */
export function guidedLandmarkShift(
  lx: Float32Array,
  ly: Float32Array,
  sliders: FaceReshapeProcessParams,
  calibration: ReshapeCalibration,
): LandmarkShift {
  const mesh = meshOf(lx, ly, calibration);
  operate(mesh, sliders, (key) => key !== 'foreheadHeight');
  // The chin's tip is the one sharp turn of the contour: evened out, it would fall short.
  smoothClosedContourDisplacement(mesh.dx, FACE_OVAL, [CHIN]);
  smoothClosedContourDisplacement(mesh.dy, FACE_OVAL, [CHIN]);
  pinCrownHairlineDisplacements(ly, mesh.dx, mesh.dy, FACE_OVAL, [CROWN]);
  // The one slider that is meant to move it.
  operate(mesh, sliders, (key) => key === 'foreheadHeight');
  return mesh;
}

const meshOf = (lx: Float32Array, ly: Float32Array, calibration: ReshapeCalibration): Mesh => ({
  lx,
  ly,
  dx: new Float32Array(lx.length),
  dy: new Float32Array(lx.length),
  width: Math.max(Math.abs(lx[454] - lx[234]), 1),
  height: Math.max(Math.abs(ly[CHIN] - ly[CROWN]), 1),
  midline: faceCheekMidX(lx),
  calibration,
});

function operate(
  mesh: Mesh,
  given: Partial<FaceReshapeProcessParams>,
  chosen: (key: FaceReshapeKey) => boolean,
) {
  const sliders = extractFaceReshapeParams(given);
  for (const [key, operator] of Object.entries(OPERATORS) as [FaceReshapeKey, (typeof OPERATORS)['chin']][]) {
    if (sliders[key] !== 0 && chosen(key)) operator(mesh, sliders[key]);
  }
}

/** Takes out what differs from one landmark of a closed ring to the next. Pinned ones keep their values. */
export function smoothClosedContourDisplacement(
  values: Float32Array,
  ring: readonly number[],
  pinned: readonly number[] = [],
) {
  const before = ring.map((i) => values[i]);
  ring.forEach((i, at) => {
    if (pinned.includes(i)) return;
    values[i] = before[at] / 2 + (before.at(at - 1)! + before[(at + 1) % ring.length]) / 4;
  });
}

/** The top of the head doesn't slide up or down; its sides may still come in. */
export function pinCrownHairlineDisplacements(
  ly: ArrayLike<number>,
  dx: Float32Array,
  dy: Float32Array,
  ring: readonly number[],
  midlinePins: readonly number[],
) {
  const heights = ring.map((i) => ly[i]);
  const top = Math.min(...heights);
  const extent = Math.max(...heights) - top || 1;
  for (const i of ring) {
    dy[i] *= smoothstep(0.22, 0.45, (ly[i] - top) / extent);
    if (midlinePins.includes(i)) dx[i] = dy[i] = 0;
  }
}

/** What belongs to each feature, and which sliders move it. */
const FEATURES: { keys: readonly FaceReshapeKey[]; landmarks: readonly number[] }[] = [
  {
    keys: ['bigEye', 'eyeDistance', 'openEyeCorner'],
    landmarks: EYES.flatMap(({ lids, iris }) => [...lids, ...iris]),
  },
  { keys: ['eyebrowHeight', 'eyebrowDistance'], landmarks: EYES.flatMap(({ brow }) => brow) },
  {
    keys: ['slimNose', 'narrowNoseBridge', 'noseLength'],
    landmarks: [...NOSE_RIDGE, ...NOSE_BASE, ...NOSE_WINGS],
  },
  {
    keys: ['smallMouth', 'lipThickness', 'smileCorner', 'philtrumLength'],
    landmarks: [...LIPS.corners, ...MOUTH],
  },
];

/** Features whose own sliders rest stay where they are, whatever moves around them. */
export function featurePinIndices(sliders: Partial<FaceReshapeProcessParams>): number[] {
  const moves = (key: FaceReshapeKey) => (sliders[key] ?? 0) !== 0;
  if (!Object.keys(OPERATORS).some((key) => moves(key as FaceReshapeKey))) return [];
  const resting = FEATURES.filter(({ keys }) => !keys.some(moves));
  return [...new Set(resting.flatMap(({ landmarks }) => landmarks))];
}
