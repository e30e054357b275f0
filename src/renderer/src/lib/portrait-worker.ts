/*
 * Runs the face, pose and person models in a worker and answers with plain arrays. Each task draws
 * the turned photo, or a part of it, onto a small canvas and hands that to a model. The places in
 * the answers lie on the turned picture, so the caller has to turn them back. For skin, the person
 * mask is combined with the photo's colours, each at its own size.
 */
import { FaceLandmarker, ImageSegmenter, PoseLandmarker } from '@mediapipe/tasks-vision';
import type { Rotation } from '#shared/editor-types';
import type { MattePlane, SkinAlphaGridLike } from '#shared/matte-types';
import type { Size } from '#shared/rect';
import { turnBack } from '#shared/turned-place';
import { cleanupSkinAlpha, sampleBilinear, skinColorConf } from './skin-color-voter';
import { cropUpscaleFactor, type PixelCrop } from './face-landmarks-roi';
import { mirrorMesh } from './mirrored-mesh';
import { turnRect } from './turned-photo';
import { serveVision, visionModel } from './vision-tasks';

/**
 * Each face becomes one flat list with point i at 2i and 2i + 1; the depth is dropped.
 */
const lookForFaces = visionModel(
  'face_landmarker.task',
  (runtime, modelAssetBuffer) =>
    FaceLandmarker.createFromOptions(runtime, {
      baseOptions: { modelAssetBuffer, delegate: 'CPU' },
      numFaces: 10,
      minFaceDetectionConfidence: 0.25,
      minFacePresenceConfidence: 0.25,
    }),
  (model, picture) =>
    model
      .detect(picture)
      .faceLandmarks.filter(({ length }) => length > 0)
      .map((points) => Float32Array.from(points.flatMap(({ x, y }) => [x, y]))),
);

/**
 * Point i starts at 3i here. A point without a visibility counts as fully visible.
 */
const lookForPoses = visionModel(
  'pose_landmarker_heavy.task',
  (runtime, modelAssetBuffer) =>
    PoseLandmarker.createFromOptions(runtime, {
      baseOptions: { modelAssetBuffer },
      numPoses: 2,
      minPoseDetectionConfidence: 0.2,
      minPosePresenceConfidence: 0.2,
      minTrackingConfidence: 0.2,
    }),
  (model, picture) =>
    model
      .detect(picture)
      .landmarks.filter(({ length }) => length > 0)
      .map((points) => Float32Array.from(points.flatMap(({ x, y, visibility }) => [x, y, visibility ?? 1]))),
);

const lookForPeople = visionModel(
  'selfie_segmenter.tflite',
  (runtime, modelAssetBuffer) =>
    ImageSegmenter.createFromOptions(runtime, {
      baseOptions: { modelAssetBuffer, delegate: 'CPU' },
      outputCategoryMask: false,
      outputConfidenceMasks: true,
    }),
  (model, picture): MattePlane | null => {
    const result = model.segment(picture);
    const [mask] = result.confidenceMasks ?? [];
    // The values are copied before close, which frees the masks of the result.
    const plane = mask && { data: mask.getAsFloat32Array().slice(), width: mask.width, height: mask.height };
    result.close();
    return plane ?? null;
  },
);

/** All see the photo as it is turned, since people on their side are hardly found, and answer on that picture. */
const tasks = {
  /**
   * Of each part, or of the photo as a whole, the meshes in it: (x, y) pairs, normalised to that part. Mirrored, it is
   * shown to the model from the other side.
   */
  async faceMeshes(
    photo: ImageData,
    turn: Rotation,
    parts?: readonly PixelCrop[],
    mirrored = false,
  ): Promise<Float32Array[][]> {
    // The whole photo counts as a single part, so the answer has one entry even when no face is
    // found.
    if (!parts) return [await lookForFaces(await withinLongEdge(photo, turn, 1024))];
    const found = [];
    for (const part of parts) {
      const scale = cropUpscaleFactor(part.right - part.left, part.bottom - part.top);
      // Parts are handled in turn, so entry i belongs to part i, with an empty list where no face
      // was found. Meshes from a mirrored picture are mirrored back, so the caller gets them on
      // the part as it really looks.
      const meshes = await lookForFaces(await cut(photo, turn, part, scale, mirrored));
      found.push(mirrored ? meshes.map(mirrorMesh) : meshes);
    }
    return found;
  },
  /** (x, y, visibility) triples. */
  poses: async (photo: ImageData, turn: Rotation): Promise<Float32Array[]> =>
    lookForPoses(await withinLongEdge(photo, turn, 1024)),
  personMask: async (photo: ImageData, turn: Rotation): Promise<MattePlane | null> =>
    lookForPeople(await withinLongEdge(photo, turn, 512)),
  async skinAlpha(photo: ImageData, turn: Rotation): Promise<SkinAlphaGridLike | null> {
    const people = await lookForPeople(await withinLongEdge(photo, turn, 512));
    return people && people.data.length > 0 ? skinOf(people, await withinLongEdge(photo, turn, 256)) : null;
  },
};
/**
 * The page imports this type alone, which gives it the signatures of the tasks without loading the
 * models.
 */
export type PortraitTasks = typeof tasks;
serveVision(tasks);

/** Where people have the colour of skin. */
function skinOf(people: MattePlane, picture: OffscreenCanvas): SkinAlphaGridLike {
  const { width, height } = picture;
  const { data } = picture.getContext('2d')!.getImageData(0, 0, width, height);
  // Lays the first and last cell on the first and last place: 256 cells over 512 places step by
  // 511 / 255, about 2.004. A single cell gets 0 instead of a division by zero.
  const step = (cells: number, places: number) => (cells > 1 ? (places - 1) / (cells - 1) : 0);
  const [stepX, stepY] = [step(width, people.width), step(height, people.height)];
  const raw = new Float32Array(width * height);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const index = y * width + x;
      const person = sampleBilinear(people.data, people.width, people.height, x * stepX, y * stepY);
      // Elsewhere the cell keeps the 0 it was created with, and the colour test is saved.
      if (person > 0.02)
        raw[index] = person * skinColorConf(data[4 * index], data[4 * index + 1], data[4 * index + 2]);
    }
  return cleanupSkinAlpha(raw, width, height);
}

function withinLongEdge(photo: ImageData, turn: Rotation, longEdge: number): Promise<OffscreenCanvas> {
  const { width: right, height: bottom } = turnedSize(photo, turn);
  // Only shrinks: 6000 x 4000 at a long edge of 1024 becomes 1024 x 683, while a smaller photo
  // keeps its size.
  const scale = Math.min(1, longEdge / Math.max(right, bottom));
  return cut(photo, turn, { left: 0, top: 0, right, bottom }, scale);
}

/** A part of the turned photo. Scaled first, there is little to turn: what a model sees is small. */
async function cut(
  photo: ImageData,
  turn: Rotation,
  { left, top, right, bottom }: PixelCrop,
  scale: number,
  mirrored = false,
): Promise<OffscreenCanvas> {
  // A very thin part would round to 0, and a bitmap cannot be resized to nothing.
  const size = (edge: number) => Math.max(1, Math.round(edge * scale));
  const canvas = new OffscreenCanvas(size(right - left), size(bottom - top));
  const { width, height } = turnedSize(photo, turn);
  // The part is given in pixels of the turned photo, but the pixels are read from the unturned
  // one. So it is made relative to the turned size, then turned back.
  const part = turnRect(
    { left: left / width, top: top / height, right: right / width, bottom: bottom / height },
    turnBack(turn),
  );
  const [x, y] = [Math.round(part.left * photo.width), Math.round(part.top * photo.height)];
  // Both edges are rounded, and the size is taken from them, so that the crop keeps to whole
  // pixels.
  const [endX, endY] = [Math.round(part.right * photo.width), Math.round(part.bottom * photo.height)];
  // The size before the turn: for a canvas of 600 x 800 at 90 degrees, the picture is made 800 x
  // 600.
  const upright = turnedSize(canvas, turn);
  const picture = await createImageBitmap(photo, x, y, endX - x, endY - y, {
    resizeWidth: upright.width,
    resizeHeight: upright.height,
    resizeQuality: 'high',
  });
  const context = canvas.getContext('2d')!;
  // Canvas steps act on the drawing in reverse: it is turned about its centre, then mirrored, then
  // moved to the middle. With mirroring and turning swapped, a photo at 90 degrees would be
  // flipped top to bottom instead of left to right.
  context.translate(canvas.width / 2, canvas.height / 2);
  if (mirrored) context.scale(-1, 1);
  context.rotate((turn * Math.PI) / 180);
  context.drawImage(picture, -upright.width / 2, -upright.height / 2);
  picture.close();
  return canvas;
}

const turnedSize = ({ width, height }: Size, turn: Rotation): Size =>
  turn % 180 === 0 ? { width, height } : { width: height, height: width };
