import { clamp } from '#shared/clamp';
import { FACE_OVAL } from '#shared/face-geom';
import type { FaceReshapeKey } from '#shared/process-params';
import { smoothstep } from '#shared/ramps';
import {
  liquifyFullStrengthScale,
  lowStrengthFarSideExtra,
  slimFaceApexBlend,
  targetDisplacementPx,
  type ReshapeCalibration,
} from './calibration';
import { clampSmallHeadRatio, yawFarSideWeight } from './face-local-frame';
import {
  EYES,
  LIPS,
  MOUTH,
  NOSE_BASE,
  NOSE_RIDGE,
  NOSE_SIDES,
  NOSE_WINGS,
  ROLE_CHEEK_MID,
  ROLE_JAW_CORNER,
  ROLE_SOFT_HEAD,
} from './operator-roles';

/** The landmarks of an upright face, and how far they have been moved up to now. */
export interface Mesh {
  lx: Float32Array;
  ly: Float32Array;
  dx: Float32Array;
  dy: Float32Array;
  width: number;
  height: number;
  midline: number;
  calibration: ReshapeCalibration;
}

/** What a slider moves, `value` being its place. Each adds to what the ones before it did. */
type Operator = (mesh: Mesh, value: number) => void;

const [CROWN, CHIN, NOSE_TIP, LEFT_EDGE, RIGHT_EDGE] = [10, 152, 4, 234, 454];

const move = ({ dx, dy }: Mesh, landmark: number, x: number, y: number) => {
  dx[landmark] += x;
  dy[landmark] += y;
};

/** 0 at the top of the forehead, 1 at the chin. */
const heightOf = ({ ly, height }: Mesh, landmark: number) =>
  clamp((ly[landmark] - ly[CROWN]) / height, 0, 1.2);

/** With the headroom that the guards want near its end; it rises all the way. */
const strengthOf = ({ calibration }: Mesh, value: number) =>
  Math.sign(value) * calibration.response(Math.abs(value)) * liquifyFullStrengthScale(Math.abs(value), 0);

const pullOf = (mesh: Mesh, value: number, operator: keyof ReshapeCalibration['operatorGain']) =>
  targetDisplacementPx(mesh.width, value, operator, mesh.calibration) *
  liquifyFullStrengthScale(Math.abs(value), 0);

export const blendedJawStrength = (slimFace: number, slimJaw: number): number =>
  slimJaw * (1 - 0.08 * slimFace);
export const coupledSmallHead = (slimFace: number, smallHead: number): number =>
  smallHead * (1 - 0.5 * slimFace);

export const faceCheekMidX = (lx: ArrayLike<number>): number => (lx[LEFT_EDGE] + lx[RIGHT_EDGE]) / 2;

/** Where one half of the face is the narrower one, it gives less. */
export function asymmetrySideScales(left: number, right: number) {
  const narrower = Math.min(left, right) / Math.max(left, right, 1e-6);
  const scale = 0.7 + 0.3 * clamp(narrower, 0, 1);
  return { leftScale: left < right ? scale : 1, rightScale: right < left ? scale : 1 };
}

/** How much of a sideways pull a landmark takes, of a face that may be turned or uneven. */
function sideWeight(mesh: Mesh, landmark: number, strength: number): number {
  const { lx, width, midline } = mesh;
  const weight = yawFarSideWeight(lx[landmark], midline, lx[NOSE_TIP], width);
  const { leftScale, rightScale } = asymmetrySideScales(
    lx[NOSE_TIP] - lx[LEFT_EDGE],
    lx[RIGHT_EDGE] - lx[NOSE_TIP],
  );
  // Both sides meet at the middle.
  const aside = clamp((lx[landmark] - midline) / (0.25 * width), -1, 1);
  const uneven = 1 - Math.abs(aside) * (1 - (aside < 0 ? leftScale : rightScale));
  return weight * lowStrengthFarSideExtra(Math.abs(strength), weight) * uneven;
}

/** Toward the middle, the less the nearer it lies: nothing may cross over. */
const towardMiddle = ({ lx, midline, width }: Mesh, landmark: number) =>
  clamp((midline - lx[landmark]) / (0.22 * width), -1, 1);

const INNER_CHEEKS = [
  116, 117, 187, 207, 212, 192, 213, 135, 138, 345, 346, 411, 427, 432, 416, 433, 364, 367,
];

/** Small at the forehead, strongest at the lower jaw. */
function slimWeight(t: number): number {
  if (t < 0.26) return 0.06 + (0.32 * t) / 0.26;
  if (t < 0.7) return 0.38 + (0.9 * (t - 0.26)) / 0.44;
  return 1.28 - 0.42 * Math.min((t - 0.7) / 0.38, 1);
}

const slimFace: Operator = (mesh, value) => {
  const { lx, ly, midline, height } = mesh;
  const pull = pullOf(mesh, value, 'slimFace');
  const apex = { x: midline, y: ly[CHIN] - 0.03 * height };
  const blend = slimFaceApexBlend(value);
  for (const i of new Set([...FACE_OVAL, ...ROLE_CHEEK_MID, ...ROLE_JAW_CORNER, ...INNER_CHEEKS])) {
    const inner = FACE_OVAL.includes(i as 10) ? 1 : insideShare(mesh, i);
    const own = pull * slimWeight(heightOf(mesh, i)) * sideWeight(mesh, i, value) * inner;
    const [x, y] = [apex.x - lx[i], apex.y - ly[i]];
    const distance = Math.max(Math.hypot(x, y), 1);
    // A landmark right at the apex has nowhere to go.
    const near = Math.min(1, distance / (0.3 * mesh.width));
    move(
      mesh,
      i,
      own * (towardMiddle(mesh, i) + (blend * 0.62 * near * x) / distance),
      (own * blend * 0.38 * near * y) / distance,
    );
  }
};

/** Landmarks inside the contour move less than it, the more so the nearer they lie to the middle. */
const insideShare = ({ lx, midline, width }: Mesh, landmark: number) =>
  clamp((Math.abs(lx[landmark] - midline) / width - 0.12) / 0.36, 0, 1);

const slimJaw: Operator = (mesh, value) => {
  const pull = pullOf(mesh, value, 'slimJaw');
  const corners = new Set<number>(ROLE_JAW_CORNER);
  for (const i of new Set([...FACE_OVAL, ...ROLE_CHEEK_MID, ...INNER_CHEEKS])) {
    const t = heightOf(mesh, i);
    const atJaw = smoothstep(0.36, 0.68, t) * (1 - 0.5 * smoothstep(0.8, 1.02, t));
    const share = corners.has(i)
      ? Math.max(atJaw, 0.35)
      : FACE_OVAL.includes(i as 10)
        ? atJaw
        : 0.55 * atJaw * insideShare(mesh, i);
    const toward = towardMiddle(mesh, i);
    const wanted = pull * share * sideWeight(mesh, i, value) * Math.abs(toward);
    // What the slimmer face has already done counts, but the jaw always adds to it.
    const done = Math.max(0, mesh.dx[i] * Math.sign(toward));
    const added = done > 0 ? Math.max(0.45 * wanted, wanted - done) : wanted;
    move(mesh, i, added * Math.sign(toward), 0);
  }
};

/** Sideways toward the middle, for all that lies at one height of the face. */
const slimAt =
  (
    operator: 'slimCheekbone' | 'slimTemple',
    centre: number,
    reach: number,
    inner: readonly number[],
  ): Operator =>
  (mesh, value) => {
    const pull = pullOf(mesh, value, operator);
    for (const i of [...FACE_OVAL, ...inner]) {
      const away = Math.min(1, Math.abs(heightOf(mesh, i) - centre) / reach);
      const share = (1 - away * away) ** 2 * (inner.includes(i) ? insideShare(mesh, i) : 1);
      move(mesh, i, pull * share * sideWeight(mesh, i, value) * towardMiddle(mesh, i), 0);
    }
  };

/** The unit normal of the contour at one of its landmarks, into the face. */
export function ovalInwardNormal(
  lx: ArrayLike<number>,
  ly: ArrayLike<number>,
  ring: readonly number[],
  at: number,
): { nx: number; ny: number } {
  const [before, after] = [ring.at(at - 1)!, ring[(at + 1) % ring.length]];
  const [x, y] = [lx[after] - lx[before], ly[after] - ly[before]];
  const length = Math.hypot(x, y);
  const middle = middleOf(lx, ly, ring);
  const inward = { x: middle.x - lx[ring[at]], y: middle.y - ly[ring[at]] };
  if (length < 1e-6) {
    // Its neighbours lie in one place.
    const distance = Math.hypot(inward.x, inward.y) || 1;
    return { nx: inward.x / distance, ny: inward.y / distance };
  }
  const sign = Math.sign(inward.y * x - inward.x * y) || 1;
  return { nx: (-sign * y) / length, ny: (sign * x) / length };
}

function middleOf(lx: ArrayLike<number>, ly: ArrayLike<number>, landmarks: readonly number[]) {
  const sum = { x: 0, y: 0 };
  for (const i of landmarks) {
    sum.x += lx[i] / landmarks.length;
    sum.y += ly[i] / landmarks.length;
  }
  return sum;
}

/** The share of the whole face that shrinks with its contour. */
const SOFT_HEAD = clampSmallHeadRatio(0.1);

const smallHead: Operator = (mesh, value) => {
  const { lx, ly, width } = mesh;
  const pull = pullOf(mesh, value, 'smallHead');
  const centre = middleOf(lx, ly, FACE_OVAL);
  FACE_OVAL.forEach((i, at) => {
    const { nx, ny } = ovalInwardNormal(lx, ly, FACE_OVAL, at);
    const own = pull * (1 - SOFT_HEAD) * sideWeight(mesh, i, value);
    move(mesh, i, own * nx, own * ny);
  });
  for (const i of ROLE_SOFT_HEAD) {
    const own = (pull * SOFT_HEAD) / (0.6 * width);
    move(mesh, i, own * (centre.x - lx[i]), own * (centre.y - ly[i]));
  }
};

/** The chin's tip, and how much its neighbours on the contour and inside it go along. */
const CHIN_SHARES = new Map([
  [CHIN, 1],
  ...[148, 377, 175].map((i) => [i, 0.97] as const),
  ...[176, 400, 171, 396, 199].map((i) => [i, 0.85] as const),
  ...[149, 378, 140, 369, 208, 428, 200].map((i) => [i, 0.6] as const),
  ...[150, 379, 170, 395].map((i) => [i, 0.32] as const),
  ...[136, 365].map((i) => [i, 0.12] as const),
]);

const chin: Operator = (mesh, value) => {
  // In proportion to the slider, up to its end: it is a length that the user sets.
  const down = 0.07 * mesh.height * value;
  for (const [i, share] of CHIN_SHARES) move(mesh, i, 0, share * down);
};

const FOREHEAD_SHARES = new Map([
  [10, 1],
  ...[109, 338].map((i) => [i, 0.95] as const),
  ...[67, 297].map((i) => [i, 0.8] as const),
  ...[103, 332].map((i) => [i, 0.55] as const),
  ...[54, 284].map((i) => [i, 0.25] as const),
  ...[151, 108, 337].map((i) => [i, 0.5] as const),
  ...[69, 299].map((i) => [i, 0.42] as const),
]);

const foreheadHeight: Operator = (mesh, value) => {
  const up = 0.09 * mesh.height * strengthOf(mesh, value);
  for (const [i, share] of FOREHEAD_SHARES) move(mesh, i, 0, -share * up);
};

const bigEye: Operator = (mesh, value) => {
  const { lx, ly } = mesh;
  const growth = 0.9 * strengthOf(mesh, value);
  for (const { lids, iris, around } of EYES) {
    const centre = middleOf(lx, ly, lids);
    const grow = (landmarks: readonly number[], share: number) => {
      for (const i of landmarks)
        move(mesh, i, share * growth * (lx[i] - centre.x), share * growth * (ly[i] - centre.y));
    };
    grow(lids, 1);
    grow(iris, 1);
    // The folds above and below keep their form, and make room.
    grow(around, 0.6);
  }
};

const eyeDistance: Operator = (mesh, value) => {
  const apart = 0.08 * mesh.width * strengthOf(mesh, value);
  EYES.forEach(({ lids, iris, around }, side) => {
    for (const i of [...lids, ...iris, ...around]) move(mesh, i, side === 0 ? -apart : apart, 0);
  });
};

const openEyeCorner: Operator = (mesh, value) => {
  const inward = 0.07 * mesh.width * strengthOf(mesh, value);
  EYES.forEach(({ inner }, side) => {
    inner.forEach((i, rank) => move(mesh, i, (side === 0 ? inward : -inward) * (rank === 0 ? 1 : 0.55), 0));
  });
};

/** Where the nose's ridge lies at a landmark's height. */
function ridgeAt({ lx, ly }: Mesh, landmark: number): number {
  const y = ly[landmark];
  let place = lx[NOSE_RIDGE[0]];
  for (let at = 1; at < NOSE_RIDGE.length; at++) {
    const [above, below] = [NOSE_RIDGE[at - 1], NOSE_RIDGE[at]];
    const length = ly[below] - ly[above];
    if (length <= 0) continue;
    place += (lx[below] - lx[above]) * clamp((y - ly[above]) / length, 0, 1);
  }
  return place;
}

const narrow = (mesh: Mesh, landmarks: readonly number[], share: number) => {
  for (const i of landmarks) move(mesh, i, share * (ridgeAt(mesh, i) - mesh.lx[i]), 0);
};

const slimNose: Operator = (mesh, value) => narrow(mesh, NOSE_WINGS, 0.45 * strengthOf(mesh, value));
const narrowNoseBridge: Operator = (mesh, value) => narrow(mesh, NOSE_SIDES, 0.75 * strengthOf(mesh, value));

const noseLength: Operator = (mesh, value) => {
  const down = 0.06 * mesh.height * strengthOf(mesh, value);
  for (const i of [...NOSE_BASE, ...NOSE_WINGS, 4]) move(mesh, i, 0, down);
  move(mesh, 5, 0, 0.75 * down);
  move(mesh, 195, 0, 0.4 * down);
};

const smallMouth: Operator = (mesh, value) => {
  const { lx, ly } = mesh;
  const centre = middleOf(lx, ly, MOUTH);
  const shrink = 0.42 * strengthOf(mesh, value);
  for (const i of MOUTH) move(mesh, i, shrink * (centre.x - lx[i]), 0.6 * shrink * (centre.y - ly[i]));
};

const lipThickness: Operator = (mesh, value) => {
  const { ly } = mesh;
  const thicker = 0.7 * strengthOf(mesh, value);
  const { upperOuter, upperInner, lowerInner, lowerOuter } = LIPS;
  upperOuter.forEach((i, at) => move(mesh, i, 0, thicker * (ly[i] - ly[upperInner[at]])));
  lowerOuter.forEach((i, at) => move(mesh, i, 0, thicker * (ly[i] - ly[lowerInner[at]])));
};

const smileCorner: Operator = (mesh, value) => {
  const { lx, ly, width } = mesh;
  const centre = middleOf(lx, ly, MOUTH);
  const half = Math.abs(lx[291] - lx[61]) / 2 || 1;
  const lift = 0.09 * width * strengthOf(mesh, value);
  for (const i of MOUTH) {
    const aside = clamp((lx[i] - centre.x) / half, -1, 1);
    const share = Math.abs(aside) ** 2.5;
    move(mesh, i, 0.45 * lift * share * Math.sign(aside), -lift * share);
  }
};

const philtrumLength: Operator = (mesh, value) => {
  const down = 0.045 * mesh.height * strengthOf(mesh, value);
  for (const i of MOUTH) move(mesh, i, 0, down);
};

const eyebrowHeight: Operator = (mesh, value) => {
  const up = 0.06 * mesh.height * strengthOf(mesh, value);
  for (const i of EYES.flatMap(({ brow }) => brow)) move(mesh, i, 0, -up);
};

const eyebrowDistance: Operator = (mesh, value) => {
  const apart = 0.07 * mesh.width * strengthOf(mesh, value);
  EYES.forEach(({ brow }, side) => {
    for (const i of brow) move(mesh, i, side === 0 ? -apart : apart, 0);
  });
};

/** In the order in which they run: the jaw looks at what the slimmer face did. */
export const OPERATORS: Readonly<Record<FaceReshapeKey, Operator>> = {
  slimFace,
  slimJaw,
  slimCheekbone: slimAt('slimCheekbone', 0.42, 0.26, [116, 117, 123, 345, 346, 352]),
  slimTemple: slimAt('slimTemple', 0.2, 0.22, [139, 71, 156, 368, 301, 383]),
  smallHead,
  chin,
  foreheadHeight,
  bigEye,
  eyeDistance,
  openEyeCorner,
  slimNose,
  narrowNoseBridge,
  noseLength,
  smallMouth,
  lipThickness,
  smileCorner,
  philtrumLength,
  eyebrowHeight,
  eyebrowDistance,
};
