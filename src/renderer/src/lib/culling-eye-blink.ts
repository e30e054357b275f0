import { aggregateEyeBlinkFaces } from '#shared/culling-eye-blink';
import type { EyeBlinkResult } from '#shared/culling-types';
import { errorMessage } from '#shared/error-message';
import type { EyeBlinkTasks } from './eye-blink-worker';
import { createVisionWorker } from './vision-runtime';

const runVision = createVisionWorker<EyeBlinkTasks>(
  () => new Worker(new URL('./eye-blink-worker.ts', import.meta.url), { type: 'module' }),
);

/** How open the eyes in a picture are. Never rejects: what went wrong is told in the result. */
export async function measureEyeBlinkFromJpegBase64(jpegBase64: string): Promise<EyeBlinkResult> {
  try {
    const faces = await runVision('measureFaces', jpegBase64);
    return { backend: 'mediapipe', ...aggregateEyeBlinkFaces(faces) };
  } catch (error) {
    return { backend: 'none', ...aggregateEyeBlinkFaces([]), error: errorMessage(error) };
  }
}
