import { existsSync } from 'node:fs';
import type { FaceBox } from '#shared/face-box';
import type { RgbFrame } from '#shared/pixel-frames';
import { detectScrfdFaceBoxes, scrfdPath } from './scrfd-face-detector';
import { detectYunetFaceBoxes, look, yunetPath } from './yunet-face-detector';

const DETECTORS = [
  { backend: 'yunet', path: yunetPath, detect: detectYunetFaceBoxes },
  { backend: 'scrfd', path: scrfdPath, detect: detectScrfdFaceBoxes },
] as const;

export type FaceDetectBackend = (typeof DETECTORS)[number]['backend'] | 'none';

/** The first whose model is there. */
const detector = () => DETECTORS.find(({ path }) => existsSync(path()));

export const preferredFaceDetectBackend = (): FaceDetectBackend => detector()?.backend ?? 'none';

/** Whether or not it is there. */
export const faceModelPath = () => (detector() ?? DETECTORS[0]).path();

/** All faces of a frame, largest first. Holds up the event loop: it is a task of the process for models. */
export const detectFaces = (rgb: Float32Array, width: number, height: number): Promise<FaceBox[]> =>
  (detector() ?? DETECTORS[0]).detect(rgb, width, height);

/** For whoever can't wait for the faces of a photo that lies on its side. */
export const glimpseFaces = (frame: RgbFrame): Promise<FaceBox[]> =>
  detector()?.backend === 'scrfd' ? detectFaces(frame.rgb, frame.width, frame.height) : look(frame);
