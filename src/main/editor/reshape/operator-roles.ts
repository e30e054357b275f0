import { FACE_OVAL } from '#shared/face-geom';
import type { FaceReshapeKey } from '#shared/process-params';

// Which landmarks of the face mesh belong together. Those of the face's two sides stand in the same order.

export const ROLE_JAW_CORNER = [234, 93, 132, 58, 454, 323, 361, 288] as const;
/** The cheeks' middle, inside the contour. */
export const ROLE_CHEEK_MID = [123, 50, 205, 216, 352, 280, 425, 436] as const;
export const ROLE_SOFT_HEAD = [...FACE_OVAL, ...ROLE_CHEEK_MID, 9, 151, 108, 337, 69, 299] as const;

/** Which part of the face each face-shape slider answers for. */
export const OPERATOR_ROLE_SPECS: readonly { operator: FaceReshapeKey; primary: readonly number[] }[] = [
  {
    operator: 'slimFace',
    primary: [...ROLE_CHEEK_MID, 172, 136, 150, 149, 176, 397, 365, 379, 378, 400],
  },
  { operator: 'slimJaw', primary: ROLE_JAW_CORNER },
  { operator: 'slimCheekbone', primary: [116, 117, 118, 127, 234, 345, 346, 347, 356, 454] },
  { operator: 'slimTemple', primary: [162, 21, 54, 139, 71, 389, 251, 284, 368, 301] },
  { operator: 'smallHead', primary: FACE_OVAL },
];

export function landmarkJaccard(a: readonly number[], b: readonly number[]): number {
  const all = new Set([...a, ...b]);
  const shared = new Set(a.filter((index) => b.includes(index)));
  return all.size === 0 ? 0 : shared.size / all.size;
}

const primaryOf = (operator: FaceReshapeKey) =>
  OPERATOR_ROLE_SPECS.find((spec) => spec.operator === operator)!.primary;

export const slimFaceJawPrimaryOverlap = (): number =>
  landmarkJaccard(primaryOf('slimFace'), primaryOf('slimJaw'));

export interface Eye {
  lids: readonly number[];
  /** The skin around the lids. */
  around: readonly number[];
  /** Its middle first. */
  iris: readonly number[];
  /** The corner by the nose and its neighbours. */
  inner: readonly number[];
  brow: readonly number[];
}

export const EYES: readonly Eye[] = [
  {
    lids: [33, 7, 163, 144, 145, 153, 154, 155, 133, 173, 157, 158, 159, 160, 161, 246],
    around: [130, 25, 110, 24, 23, 22, 26, 112, 243, 190, 56, 28, 27, 29, 30, 247],
    iris: [468, 469, 470, 471, 472],
    inner: [133, 155, 173, 243, 112, 190],
    brow: [46, 53, 52, 65, 55, 70, 63, 105, 66, 107],
  },
  {
    lids: [263, 249, 390, 373, 374, 380, 381, 382, 362, 398, 384, 385, 386, 387, 388, 466],
    around: [359, 255, 339, 254, 253, 252, 256, 341, 463, 414, 286, 258, 257, 259, 260, 467],
    iris: [473, 474, 475, 476, 477],
    inner: [362, 382, 398, 463, 341, 414],
    brow: [276, 283, 282, 295, 285, 300, 293, 334, 296, 336],
  },
];

/** From between the eyes down to the tip. */
export const NOSE_RIDGE = [168, 6, 197, 195, 5, 4] as const;
export const NOSE_BASE = [1, 19, 94, 2] as const;
export const NOSE_WINGS = [
  129, 102, 49, 48, 115, 64, 98, 97, 219, 218, 79, 358, 331, 279, 278, 344, 294, 327, 326, 439, 438, 309,
] as const;
export const NOSE_SIDES = [
  193, 122, 196, 174, 236, 198, 245, 188, 217, 417, 351, 419, 399, 456, 420, 465, 412, 437,
] as const;

/** Each from the corner on landmark 61's side to the other one. */
export const LIPS = {
  upperOuter: [185, 40, 39, 37, 0, 267, 269, 270, 409],
  upperInner: [191, 80, 81, 82, 13, 312, 311, 310, 415],
  lowerInner: [95, 88, 178, 87, 14, 317, 402, 318, 324],
  lowerOuter: [146, 91, 181, 84, 17, 314, 405, 321, 375],
  corners: [61, 78, 291, 308],
} as const;
export const MOUTH: readonly number[] = Object.values(LIPS).flat();
