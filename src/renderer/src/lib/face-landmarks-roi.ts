import { clamp } from '#shared/clamp';
import type { FaceGeom, NormRect } from '#shared/face-geom';

// Where faces are looked for once more, closer, and which of the meshes found there hold.

/** In whole pixels; right and bottom lie outside. */
export type PixelCrop = NormRect;

const MIN_CROP_SIZE = 8;
export const MIN_FACE_CROP_DIM = 384;
const MIN_REFINE_IOU = 0.12;
const MAX_REFINE_SCORE = 0.95;

const widthOf = ({ left, right }: NormRect) => Math.max(0, right - left);
const heightOf = ({ top, bottom }: NormRect) => Math.max(0, bottom - top);
const areaOf = (rect: NormRect) => widthOf(rect) * heightOf(rect);

/** Around all cells that rather show a person than not. */
export function personMaskNormBBox(data: ArrayLike<number>, width: number, height: number): NormRect | null {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      if (data[y * width + x] <= 0.5) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  if (right < 0) return null;
  return {
    left: left / width,
    top: top / height,
    right: (right + 1) / width,
    bottom: (bottom + 1) / height,
  };
}

/** Where the person's head should be: a band across the top, and a square. */
export function proposeHeadRoisFromPerson({ left, top, right, bottom }: NormRect): NormRect[] {
  const width = Math.max(right - left, 0.0001);
  const height = Math.max(bottom - top, 0.0001);
  const centreX = (left + right) / 2;
  const centreY = top + 0.18 * height;
  const half = Math.max(width, 0.36 * height) / 2;
  return dedupeNormRects(
    [
      {
        left: left - 0.18 * width,
        top: top - 0.08 * height,
        right: right + 0.18 * width,
        bottom: top + 0.42 * height,
      },
      { left: centreX - half, top: centreY - half, right: centreX + half, bottom: centreY + half },
    ].map(clampNormRect),
  );
}

export const clampNormRect = ({ left, top, right, bottom }: NormRect): NormRect => ({
  left: clamp(left, 0, 1),
  top: clamp(top, 0, 1),
  right: clamp(right, 0, 1),
  bottom: clamp(bottom, 0, 1),
});

export function dedupeNormRects(rects: readonly NormRect[]): NormRect[] {
  const kept: NormRect[] = [];
  for (const rect of rects) {
    if (widthOf(rect) < 0.02 || heightOf(rect) < 0.02) continue;
    if (kept.every((other) => iouNorm(rect, other) <= 0.85)) kept.push(rect);
  }
  return kept;
}

/** The smaller the face, the more of what is around it helps to find it. */
export function expandRatioForFaceBox(box: NormRect): number {
  const area = areaOf(box);
  if (area < 0.005) return 1.2;
  if (area < 0.01) return 1;
  if (area < 0.03) return 0.75;
  return area < 0.08 ? 0.6 : 0.4;
}

/** How much of two rectangles together they share. */
export function iouNorm(a: NormRect, b: NormRect): number {
  const shared = areaOf({
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  });
  const all = areaOf(a) + areaOf(b) - shared;
  return all > 0 ? shared / all : 0;
}

/** The box with a margin of so many times its size; null where too little is left to look at. */
export function normRectToPixelCrop(
  box: NormRect,
  width: number,
  height: number,
  ratio = 0.35,
): PixelCrop | null {
  const left = Math.floor(box.left * width);
  const top = Math.floor(box.top * height);
  const right = Math.ceil(box.right * width);
  const bottom = Math.ceil(box.bottom * height);
  const padX = Math.round((right - left) * ratio);
  const padY = Math.round((bottom - top) * ratio);
  const crop = {
    left: Math.max(0, left - padX),
    top: Math.max(0, top - padY),
    right: Math.min(width, right + padX),
    bottom: Math.min(height, bottom + padY),
  };
  const isLarge = (size: number) => size >= MIN_CROP_SIZE;
  return [right - left, bottom - top, widthOf(crop), heightOf(crop)].every(isLarge) ? crop : null;
}

export function cropUpscaleFactor(width: number, height: number, minShortEdge = MIN_FACE_CROP_DIM): number {
  const shortEdge = Math.min(width, height);
  return shortEdge <= 0 || shortEdge >= minShortEdge ? 1 : minShortEdge / shortEdge;
}

export function mapFlatLandmarksFromCrop(
  flat: Float32Array,
  crop: PixelCrop,
  width: number,
  height: number,
): Float32Array {
  return flat.map((value, index) =>
    index % 2 === 0
      ? (value * widthOf(crop) + crop.left) / width
      : (value * heightOf(crop) + crop.top) / height,
  );
}

export function flatLandmarkBounds(flat: Float32Array): NormRect | null {
  const bounds = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (let index = 0; index + 1 < flat.length; index += 2) {
    bounds.left = Math.min(bounds.left, flat[index]);
    bounds.right = Math.max(bounds.right, flat[index]);
    bounds.top = Math.min(bounds.top, flat[index + 1]);
    bounds.bottom = Math.max(bounds.bottom, flat[index + 1]);
  }
  return Object.values(bounds).every(Number.isFinite) ? bounds : null;
}

/** Less is better: about -0.5 for a mesh that fills its box, above 0 for one beside it. */
export function scoreMeshAgainstDetectorBox(bounds: NormRect, box: NormRect): number {
  const distance = Math.hypot(
    (bounds.left + bounds.right - box.left - box.right) / 2,
    (bounds.top + bounds.bottom - box.top - box.bottom) / 2,
  );
  return distance / Math.max(widthOf(box), heightOf(box), 0.0001) - iouNorm(bounds, box) / 2;
}

export const isAcceptableRefine = (bounds: NormRect, box: NormRect): boolean =>
  iouNorm(bounds, box) >= MIN_REFINE_IOU && scoreMeshAgainstDetectorBox(bounds, box) <= MAX_REFINE_SCORE;

/** Of the meshes found around a box, the one that is this face. */
export function selectBestFlatInRoi(candidates: readonly Float32Array[], box: NormRect): Float32Array | null {
  let best: { flat: Float32Array; bounds: NormRect; score: number } | null = null;
  for (const flat of candidates) {
    const bounds = flatLandmarkBounds(flat);
    if (!bounds) continue;
    const score = scoreMeshAgainstDetectorBox(bounds, box);
    if (!best || score < best.score) best = { flat, bounds, score };
  }
  return best && isAcceptableRefine(best.bounds, box) ? best.flat : null;
}

/** Each face once, widest first. */
export function nmsFaceGeomsByCenter(faces: readonly FaceGeom[], minDistance = 0.08): FaceGeom[] {
  const kept: FaceGeom[] = [];
  for (const face of faces.toSorted((a, b) => b.width - a.width)) {
    if (!kept.some((other) => isSameFace(face, other, minDistance))) kept.push(face);
  }
  return kept;
}

/** By place alone. */
export function isSameFace(a: FaceGeom, b: FaceGeom, minDistance = 0): boolean {
  const middleY = ({ chinY, width }: FaceGeom) => chinY - 0.55 * width;
  const distance = Math.hypot(a.centerX - b.centerX, middleY(a) - middleY(b));
  return distance < Math.max(minDistance, 0.6 * Math.max(a.width, b.width));
}
