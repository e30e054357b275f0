// Only callers from outside the application use this module.

import type { FaceBox } from '#shared/face-box';
import { runModelTask } from '../ai/model-process';
import { isYunetBundled } from './yunet-face-detector';

export type FaceDetectBackend = 'yunet' | 'none';

/** A face by its corner and size as well, normalised to the frame. */
export type DetectedFace = FaceBox & Record<'x' | 'y' | 'width' | 'height', number>;

export const preferredFaceDetectBackend = (): FaceDetectBackend => (isYunetBundled() ? 'yunet' : 'none');

/** All faces of a frame that need not belong to the open photo, largest first. */
export async function detectFaceBoxesRgb(
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<{ boxes: DetectedFace[]; backend: FaceDetectBackend }> {
  const backend = preferredFaceDetectBackend();
  if (backend === 'none') return { boxes: [], backend };
  const faces = await runModelTask('detectYunetFaceBoxes', [rgb, width, height]);
  const boxes = faces.map((face) => {
    const { left, top, right, bottom } = face;
    return { ...face, x: left, y: top, width: right - left, height: bottom - top };
  });
  return { boxes, backend };
}
