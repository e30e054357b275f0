import { clamp } from '#shared/clamp';
import type { Rotation } from '#shared/editor-types';
import { turnToUpright, type FaceBox } from '#shared/face-box';
import {
  faceLandmarkBounds,
  faceLandmarkCount,
  faceLandmarkY,
  type FaceGeom,
  type NormRect,
} from '#shared/face-geom';
import type { Size } from '#shared/rect';
import { turnBack } from '#shared/turned-place';
import {
  expandRatioForFaceBox,
  flatLandmarkBounds,
  isSameFace,
  mapFlatLandmarksFromCrop,
  nmsFaceGeomsByCenter,
  normRectToPixelCrop,
  personMaskNormBBox,
  proposeHeadRoisFromPerson,
  selectBestFlatInRoi,
} from './face-landmarks-roi';
import { noteSeen } from './known-faces';
import { runPortraitVision } from './portrait-vision';
import { turnPoints, turnRect } from './turned-photo';

const FOREHEAD = 10;
const CHIN = 152;
const CHEEKS = [234, 454] as const;

/**
 * The faces of the unedited preview, widest first. They are looked for in the whole picture, around the boxes of the
 * main process's detector, and where both find nobody, where heads should be. The models see them upright, whichever
 * way up the photo lies: its boxes tell, and where there are none, how the edit turns it.
 */
export async function computeFaceGeoms(
  photo: ImageData,
  previewSessionId: string | null,
  turn: Rotation = 0,
): Promise<FaceGeom[]> {
  const boxes = await boxesIn(previewSessionId);
  const upright = turnOfBoxes(boxes, photo) ?? turn;
  const [found, painted] = await Promise.all([
    findTurned(photo, upright, boxes),
    boxes.length > 1 ? paintedIn(previewSessionId) : [],
  ]);
  const faces = found.filter((face) => !painted.some((box) => isMiddleWithin(box, face)));
  if (found.length === 0 && upright !== turn) return computeFaceGeoms(photo, null, turn);
  noteSeen(faces, upright);
  return faces;
}

function isMiddleWithin({ left, top, right, bottom }: NormRect, face: FaceGeom): boolean {
  const { x0, y0, x1, y1 } = faceLandmarkBounds(face);
  const [x, y] = [(x0 + x1) / 2, (y0 + y1) / 2];
  return left < x && x < right && top < y && y < bottom;
}

async function boxesIn(previewSessionId: string | null): Promise<readonly FaceBox[]> {
  if (!previewSessionId || !api.editor.detectFaceBoxes) return [];
  try {
    return await api.editor.detectFaceBoxes(previewSessionId);
  } catch (error) {
    console.warn('[face-landmarks] SCRFD path failed:', error);
    return [];
  }
}

/** Beside people, faces on walls and posters. */
async function paintedIn(previewSessionId: string | null): Promise<readonly FaceBox[]> {
  try {
    return (await api.editor.findPaintedFaces?.(previewSessionId ?? undefined)) ?? [];
  } catch (error) {
    console.warn('[face-landmarks] telling painted faces failed:', error);
    return [];
  }
}

/** Less sure ones may be flowers. */
const isSure = ({ score }: FaceBox) => score >= 0.75;

function turnOfBoxes(boxes: readonly FaceBox[], { width, height }: Size): Rotation | null {
  const sure = boxes.filter((box) => box.landmarks && isSure(box));
  return sure.length > 0 ? turnToUpright(sure, width / height) : null;
}

async function findTurned(photo: ImageData, turn: Rotation, boxes: readonly FaceBox[]): Promise<FaceGeom[]> {
  const [whole, refined] = await Promise.all([
    findInWhole(photo, turn),
    findInBoxes(photo, turn, boxes).catch((error) => {
      console.warn('[face-landmarks] SCRFD path failed:', error);
      return [];
    }),
  ]);
  const found = await preferFaceSet(refined, whole, (doubtful) => refineBoxes(photo, turn, doubtful));
  const faces = found.length > 0 ? found : await findByPerson(photo, turn);
  return faces.map(({ landmarks }) => geomFromFlat(turnPoints(landmarks, turnBack(turn))));
}

export function geomFromFlat(landmarks: Float32Array): FaceGeom {
  const { left, right, bottom } = flatLandmarkBounds(landmarks)!;
  const chinY = landmarks.length > 2 * CHIN ? landmarks[2 * CHIN + 1] : bottom;
  return {
    centerX: (left + right) / 2,
    chinY: clamp(chinY, 0, 1),
    width: Math.max(right - left, 0.001),
    landmarks,
  };
}

async function findInWhole(photo: ImageData, turn: Rotation): Promise<FaceGeom[]> {
  const [meshes] = await runPortraitVision('faceMeshes', photo, turn);
  const [width, height] = turnedSize(photo, turn);
  return meshes.filter((flat) => isFaceShaped(flat, width, height)).map(geomFromFlat);
}

/** A face is longer than wide, also on its side or bowed. What the model sees in ripples and leaves is squat. */
function isFaceShaped(flat: Float32Array, width: number, height: number): boolean {
  const apart = (a: number, b: number) =>
    Math.hypot((flat[2 * a] - flat[2 * b]) * width, (flat[2 * a + 1] - flat[2 * b + 1]) * height);
  return !(apart(FOREHEAD, CHIN) < 0.85 * apart(...CHEEKS));
}

const turnedSize = ({ width, height }: ImageData, turn: Rotation) =>
  turn % 180 === 0 ? ([width, height] as const) : ([height, width] as const);

async function findInBoxes(photo: ImageData, turn: Rotation, boxes: readonly FaceBox[]) {
  if (boxes.length === 0) return [];
  const places = boxes.map((box) => turnRect(box, turn));
  const seen = await meshesIn(photo, turn, places);
  // Of people in profile, the model knows many from one side only.
  const missed = places.filter((_, index) => !seen[index] && isSure(boxes[index]));
  const faces = eachOnce([...seen, ...(await meshesIn(photo, turn, missed, { mirrored: true }))]);
  if (faces.length > 0) {
    console.info(`[face-landmarks] SCRFD+ROI refined ${faces.length}/${boxes.length} face(s)`);
  } else {
    console.warn(`[face-landmarks] SCRFD returned ${boxes.length} box(es) but ROI refine missed`);
  }
  return faces;
}

async function findByPerson(photo: ImageData, turn: Rotation): Promise<FaceGeom[]> {
  try {
    const mask = await runPortraitVision('personMask', photo, turn);
    const person = mask && personMaskNormBBox(mask.data, mask.width, mask.height);
    if (!person) return [];
    const faces = await refineBoxes(photo, turn, proposeHeadRoisFromPerson(person));
    if (faces.length > 0)
      console.info(`[face-landmarks] recovered ${faces.length} face(s) via person-head ROI`);
    return faces;
  } catch (error) {
    console.warn('[face-landmarks] person-ROI fallback failed:', error);
    return [];
  }
}

const refineBoxes = async (photo: ImageData, turn: Rotation, boxes: readonly NormRect[]) =>
  eachOnce(await meshesIn(photo, turn, boxes));

/** In a group, people stand closer than any fixed distance. */
const eachOnce = (faces: readonly (FaceGeom | null)[]) =>
  nmsFaceGeomsByCenter(
    faces.filter((face) => face !== null),
    0,
  );

/** Looks closer, at the preview's own resolution: the face of each box, if one is there. They lie on the turned picture. */
async function meshesIn(
  photo: ImageData,
  turn: Rotation,
  boxes: readonly NormRect[],
  { mirrored = false } = {},
): Promise<(FaceGeom | null)[]> {
  const [width, height] = turnedSize(photo, turn);
  const crops = boxes.map((box) => normRectToPixelCrop(box, width, height, expandRatioForFaceBox(box)));
  const parts = crops.filter((crop) => crop !== null);
  if (parts.length === 0) return boxes.map(() => null);
  const found = await runPortraitVision('faceMeshes', photo, turn, parts, mirrored);
  return boxes.map((box, index) => {
    const crop = crops[index];
    if (!crop) return null;
    const meshes = found[parts.indexOf(crop)].map((flat) =>
      mapFlatLandmarksFromCrop(flat, crop, width, height),
    );
    const mesh = selectBestFlatInRoi(meshes, box);
    return mesh && geomFromFlat(mesh);
  });
}

/**
 * The closer look holds. What only the other one has found joins it if it is seen again closely: in a painted wall, the
 * whole picture shows faces that aren't there.
 */
async function preferFaceSet(
  refined: readonly FaceGeom[],
  whole: readonly FaceGeom[],
  lookCloser: (boxes: readonly NormRect[]) => Promise<readonly FaceGeom[]>,
): Promise<FaceGeom[]> {
  const widestFirst = (faces: FaceGeom[]) => faces.sort((a, b) => b.width - a.width);
  if (refined.length === 0) return widestFirst([...whole]);
  if (refined.length === 1 && whole.length === 1 && isInOneColumn(refined[0], whole[0])) {
    const [roiCy, fullCy] = [middleY(refined[0]), middleY(whole[0])];
    if (fullCy + 0.04 >= roiCy) return [...refined];
    // A mesh that slipped down to the neck.
    console.info('[face-landmarks] preferring whole-image over ROI refine (higher face center)', {
      roiCy,
      fullCy,
    });
    return [...whole];
  }
  const more = whole.filter((face) => !refined.some((known) => isSameFace(face, known)));
  const again = await lookCloser(more.map(({ landmarks }) => flatLandmarkBounds(landmarks)!));
  const held = more.filter((face) => again.some((other) => isSameFace(face, other)));
  return widestFirst([...refined, ...held]);
}

const isInOneColumn = (a: FaceGeom, b: FaceGeom) =>
  Math.abs(a.centerX - b.centerX) < Math.max(a.width, b.width) / 2;

function middleY(face: FaceGeom): number {
  let [top, bottom] = [1, 0];
  for (let index = 0; index < faceLandmarkCount(face); index++) {
    top = Math.min(top, faceLandmarkY(face, index));
    bottom = Math.max(bottom, faceLandmarkY(face, index));
  }
  return (top + bottom) / 2;
}
