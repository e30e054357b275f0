/*
 * Measures in a worker how open the eyes of each face in a JPEG are. A request comes in through
 * the served tasks, is decoded to a canvas and goes through the landmark model, whose answer is
 * reduced to one small record per face. Blendshapes decide where the model gives them, and the
 * landmarks' geometry stands in where it doesn't.
 */
import { FaceLandmarker } from '@mediapipe/tasks-vision';
import {
  EAR_LEFT,
  EAR_RIGHT,
  eyeAspectRatio,
  opennessFromEar,
  scoreFromBlendshapeMap,
} from '#shared/culling-eye-blink';
import type { EyeBlinkFace } from '#shared/culling-types';
import type { Point } from '#shared/rect';
import { jpegToCanvas } from './jpeg-canvas';
import { serveVision, visionModel } from './vision-tasks';

const MAX_FACES = 10;

const lookAtEyes = visionModel(
  'face_landmarker.task',
  (runtime, modelAssetBuffer) =>
    FaceLandmarker.createFromOptions(runtime, {
      baseOptions: { modelAssetBuffer, delegate: 'CPU' },
      runningMode: 'IMAGE',
      numFaces: MAX_FACES,
      minFaceDetectionConfidence: 0.3,
      minFacePresenceConfidence: 0.3,
      outputFaceBlendshapes: true,
      outputFacialTransformationMatrixes: false,
    }),
  (model, picture): EyeBlinkFace[] => {
    const { faceBlendshapes = [], faceLandmarks = [] } = model.detect(picture);
    // The lists may differ in length; a face with neither shapes nor points becomes an empty
    // array, which flat() drops.
    const count = Math.max(faceBlendshapes.length, faceLandmarks.length);
    return Array.from({ length: count }, (_, index) => {
      const landmarks = faceLandmarks[index] ?? [];
      const shapes = faceBlendshapes[index]?.categories ?? [];
      const place = landmarks.length > 0 ? { place: middleOf(landmarks) } : {};
      if (shapes.length > 0) return { ...scoreFromBlendshapeMap(shapes), ...place };
      if (landmarks.length === 0) return [];
      const eyes = [EAR_LEFT, EAR_RIGHT].map((eye) => opennessFromEar(eyeAspectRatio(landmarks, eye)));
      // The less open eye counts, so a wink isn't averaged away.
      return { eyeOpenness: Math.min(...eyes), smile: false, ...place };
    }).flat();
  },
);

/**
 * Needs at least one point: an empty list would give NaN.
 */
function middleOf(points: readonly Point[]): Point {
  const mean = (side: 'x' | 'y') => points.reduce((sum, point) => sum + point[side], 0) / points.length;
  return { x: mean('x'), y: mean('y') };
}

const tasks = {
  async measureFaces(jpegBase64: string): Promise<EyeBlinkFace[]> {
    return lookAtEyes(await jpegToCanvas(jpegBase64));
  },
};
export type EyeBlinkTasks = typeof tasks;
serveVision(tasks);
