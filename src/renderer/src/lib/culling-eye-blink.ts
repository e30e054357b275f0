import { aggregateEyeBlinkFaces } from '#shared/culling-eye-blink';
import type { EyeBlinkResult } from '#shared/culling-types';
import { errorMessage } from '#shared/error-message';
import type { EyeBlinkTasks } from './eye-blink-worker';
import { jpegToCanvas } from './jpeg-canvas';
import { runPortraitVision } from './portrait-vision';
import { createVisionWorker } from './vision-runtime';

const runVision = createVisionWorker<EyeBlinkTasks>(
  () => new Worker(new URL('./eye-blink-worker.ts', import.meta.url), { type: 'module' }),
);

/** Where the people in a picture have their joints. */
export async function findBodies(jpegBase64: string): Promise<EyeBlinkResult> {
  const canvas = await jpegToCanvas(jpegBase64);
  const picture = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  const bodies = (await runPortraitVision('poses', picture, 0)).map((joints) => Array.from(joints));
  return { backend: 'mediapipe', ...aggregateEyeBlinkFaces([]), bodies };
}

/** How open the eyes in a picture are. Never rejects: what went wrong is told in the result. */
export async function measureEyeBlinkFromJpegBase64(jpegBase64: string): Promise<EyeBlinkResult> {
  try {
    const faces = await runVision('measureFaces', jpegBase64);
    return { backend: 'mediapipe', ...aggregateEyeBlinkFaces(faces) };
  } catch (error) {
    return { backend: 'none', ...aggregateEyeBlinkFaces([]), error: errorMessage(error) };
  }
}
