import { clamp } from '#shared/clamp';
import type { FaceGeom } from '#shared/face-geom';
import type { Size } from '#shared/rect';

/** The face's own axes: u across it, from landmark 234's side to 454's, v down it. */
export interface FaceLocalFrame {
  ux: number;
  uy: number;
  vx: number;
  vy: number;
  /** The middle between the cheeks, which a turned head's nose doesn't move. */
  x: number;
  y: number;
  width: number;
  /** How far the nose's tip lies from that middle, as a share of the width. */
  yawProxy: number;
}

/** The outer and inner corner of each eye, in the order of u. */
const EYES = [
  [33, 133],
  [362, 263],
] as const;
const [CHEEK, OTHER_CHEEK, NOSE_TIP] = [234, 454, 4];

/** A face's landmarks in a photo of that size. A group's are asked for many times: a loop fills them ten times faster. */
export function landmarksIn({ width, height }: Size, { landmarks }: FaceGeom) {
  const count = landmarks.length >> 1;
  const [lx, ly] = [new Float64Array(count), new Float64Array(count)];
  for (let i = 0; i < count; i++) {
    lx[i] = landmarks[2 * i] * width;
    ly[i] = landmarks[2 * i + 1] * height;
  }
  return [lx, ly] as const;
}

export function buildFaceLocalFrame(lx: ArrayLike<number>, ly: ArrayLike<number>): FaceLocalFrame {
  const across = (from: number, to: number) => ({ x: lx[to] - lx[from], y: ly[to] - ly[from] });
  const cheeks = across(CHEEK, OTHER_CHEEK);
  const eyes = across(EYES[0][0], EYES[1][1]);
  // Of a turned head, the cheeks tell the tilt less well than the eyes, but the eyes may lie in one place.
  let [ux, uy] = [cheeks.x + 2 * eyes.x, cheeks.y + 2 * eyes.y];
  const length = Math.hypot(ux, uy);
  [ux, uy] = length > 0 ? [ux / length, uy / length] : [1, 0];
  const [x, y] = [(lx[CHEEK] + lx[OTHER_CHEEK]) / 2, (ly[CHEEK] + ly[OTHER_CHEEK]) / 2];
  const width = Math.abs(cheeks.x * ux + cheeks.y * uy);
  const nose = (lx[NOSE_TIP] - x) * ux + (ly[NOSE_TIP] - y) * uy;
  return { ux, uy, vx: -uy, vy: ux, x, y, width, yawProxy: width > 0 ? nose / width : 0 };
}

export const localU = ({ ux, uy, x, y }: FaceLocalFrame, px: number, py: number): number =>
  (px - x) * ux + (py - y) * uy;

/** Along u to the middle between the cheeks. */
export function towardMidU(frame: FaceLocalFrame, px: number, py: number) {
  const sign = -Math.sign(localU(frame, px, py)) || 0;
  return { nx: sign * frame.ux, ny: sign * frame.uy };
}

/** Of a turned head, less of the far cheek shows: it moves less. */
export const frameFarSideWeight = (frame: FaceLocalFrame, px: number, py: number): number =>
  farSideWeight(localU(frame, px, py) / (frame.width || 1), frame.yawProxy);

/** The same of an upright face. */
export const yawFarSideWeight = (x: number, midline: number, noseX: number, faceWidth: number): number =>
  farSideWeight((x - midline) / faceWidth, (noseX - midline) / faceWidth);

/** Both as shares of the face's width. The weight sets in gently at the middle, or the chin would tear. */
function farSideWeight(place: number, nose: number): number {
  const beyond = clamp((-place * Math.sign(nose)) / 0.25, 0, 1);
  return 1 - Math.min(0.75, 2.2 * Math.max(0, Math.abs(nose) - 0.02)) * beyond;
}

export const SMALL_HEAD_MAX_RATIO = 0.12;
export const clampSmallHeadRatio = (ratio: number, cap = SMALL_HEAD_MAX_RATIO): number =>
  Math.min(ratio, cap);
