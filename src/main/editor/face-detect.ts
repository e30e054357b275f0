import type { FaceBox } from '#shared/face-box';
import { runModelTask } from '../ai/model-process';
import { preferredFaceDetectBackend, type FaceDetectBackend } from './face-detectors';

export { preferredFaceDetectBackend };

/** A face by its corner and size as well, normalised to the frame. */
export type DetectedFace = FaceBox & Record<'x' | 'y' | 'width' | 'height', number>;

/** For callers from outside the application: all faces of a frame that need not belong to the open photo, largest first. */
export async function detectFaceBoxesRgb(
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<{ boxes: DetectedFace[]; backend: FaceDetectBackend }> {
  const backend = preferredFaceDetectBackend();
  if (backend === 'none') return { boxes: [], backend };
  const faces = await runModelTask('detectFaces', [rgb, width, height]);
  const boxes = faces.map((face) => {
    const { left, top, right, bottom } = face;
    return { ...face, x: left, y: top, width: right - left, height: bottom - top };
  });
  return { boxes, backend };
}
