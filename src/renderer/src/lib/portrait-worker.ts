import { FaceLandmarker, ImageSegmenter, PoseLandmarker } from '@mediapipe/tasks-vision';
import type { EditGeometry } from '#shared/editor-types';
import type { MattePlane } from '#shared/matte-types';
import { cropUpscaleFactor, type PixelCrop } from './face-landmarks-roi';
import { serveVision, visionModel } from './vision-tasks';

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
    const plane = mask && { data: mask.getAsFloat32Array().slice(), width: mask.width, height: mask.height };
    result.close();
    return plane ?? null;
  },
);

type Turn = EditGeometry['rotation'];

/** All see the photo as it is turned, since people on their side are hardly found, and answer on that picture. */
const tasks = {
  /** Of each part, or of the photo as a whole, the meshes in it: (x, y) pairs, normalised to that part. */
  async faceMeshes(photo: ImageData, turn: Turn, parts?: readonly PixelCrop[]): Promise<Float32Array[][]> {
    const picture = turned(photo, turn);
    if (!parts) return [await lookForFaces(withinLongEdge(picture, 1024))];
    const found = [];
    for (const { left, top, right, bottom } of parts) {
      const [width, height] = [right - left, bottom - top];
      found.push(
        await lookForFaces(cut(picture, left, top, width, height, cropUpscaleFactor(width, height))),
      );
    }
    return found;
  },
  /** (x, y, visibility) triples. */
  poses: (photo: ImageData, turn: Turn): Promise<Float32Array[]> =>
    lookForPoses(withinLongEdge(turned(photo, turn), 1024)),
  personMask: (photo: ImageData, turn: Turn): Promise<MattePlane | null> =>
    lookForPeople(withinLongEdge(turned(photo, turn), 512)),
};
export type PortraitTasks = typeof tasks;
serveVision(tasks);

function canvasOf(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height);
  return { canvas, context: canvas.getContext('2d')! };
}

function turned(photo: ImageData, turn: Turn): OffscreenCanvas {
  const { width, height } = photo;
  const upright = canvasOf(width, height);
  upright.context.putImageData(photo, 0, 0);
  if (turn === 0) return upright.canvas;
  const { canvas, context } = turn === 180 ? canvasOf(width, height) : canvasOf(height, width);
  context.translate(canvas.width / 2, canvas.height / 2);
  context.rotate((turn * Math.PI) / 180);
  context.drawImage(upright.canvas, -width / 2, -height / 2);
  return canvas;
}

function withinLongEdge(picture: OffscreenCanvas, longEdge: number): OffscreenCanvas {
  const { width, height } = picture;
  const scale = longEdge / Math.max(width, height);
  return scale < 1 ? cut(picture, 0, 0, width, height, scale) : picture;
}

function cut(
  picture: OffscreenCanvas,
  x: number,
  y: number,
  width: number,
  height: number,
  scale: number,
): OffscreenCanvas {
  const size = (edge: number) => Math.max(1, Math.round(edge * scale));
  const { canvas, context } = canvasOf(size(width), size(height));
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, x, y, width, height, 0, 0, canvas.width, canvas.height);
  return canvas;
}
