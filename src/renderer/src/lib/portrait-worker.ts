import { FaceLandmarker, ImageSegmenter, PoseLandmarker } from '@mediapipe/tasks-vision';
import type { Rotation } from '#shared/editor-types';
import type { MattePlane, SkinAlphaGridLike } from '#shared/matte-types';
import { cleanupSkinAlpha, sampleBilinear, skinColorConf } from '#shared/skin-color-voter';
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

/** All see the photo as it is turned, since people on their side are hardly found, and answer on that picture. */
const tasks = {
  /** Of each part, or of the photo as a whole, the meshes in it: (x, y) pairs, normalised to that part. */
  async faceMeshes(
    photo: ImageData,
    turn: Rotation,
    parts?: readonly PixelCrop[],
  ): Promise<Float32Array[][]> {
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
  poses: (photo: ImageData, turn: Rotation): Promise<Float32Array[]> =>
    lookForPoses(withinLongEdge(turned(photo, turn), 1024)),
  personMask: (photo: ImageData, turn: Rotation): Promise<MattePlane | null> =>
    lookForPeople(withinLongEdge(turned(photo, turn), 512)),
  async skinAlpha(photo: ImageData, turn: Rotation): Promise<SkinAlphaGridLike | null> {
    const picture = turned(photo, turn);
    const people = await lookForPeople(withinLongEdge(picture, 512));
    return people && people.data.length > 0 ? skinOf(people, withinLongEdge(picture, 256)) : null;
  },
};
export type PortraitTasks = typeof tasks;
serveVision(tasks);

/** Where people have the colour of skin. */
function skinOf(people: MattePlane, picture: OffscreenCanvas): SkinAlphaGridLike {
  const { width, height } = picture;
  const { data } = picture.getContext('2d')!.getImageData(0, 0, width, height);
  const step = (cells: number, places: number) => (cells > 1 ? (places - 1) / (cells - 1) : 0);
  const [stepX, stepY] = [step(width, people.width), step(height, people.height)];
  const raw = new Float32Array(width * height);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const index = y * width + x;
      const person = sampleBilinear(people.data, people.width, people.height, x * stepX, y * stepY);
      if (person > 0.02)
        raw[index] = person * skinColorConf(data[4 * index], data[4 * index + 1], data[4 * index + 2]);
    }
  return cleanupSkinAlpha(raw, width, height);
}

function canvasOf(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height);
  return { canvas, context: canvas.getContext('2d')! };
}

function turned(photo: ImageData, turn: Rotation): OffscreenCanvas {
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
