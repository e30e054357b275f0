import { existsSync } from 'node:fs';
import type { SkinRetouchAvailability } from '#shared/bridge/editor-portrait';
import { errorMessage } from '#shared/error-message';
import { modelPath } from '../ai/model-files';
import { runModelTask } from '../ai/model-process';

export const skinRetouchOnnxPath = () => modelPath('skin-retouch/skin_retouch_v1.onnx');

/** Loads it: once the photographer sees the slider, it will soon be needed. */
export async function skinRetouchAvailability(): Promise<SkinRetouchAvailability> {
  const path = skinRetouchOnnxPath();
  if (!existsSync(path)) return { available: false, reason: 'MODEL_MISSING' };
  try {
    await runModelTask('loadModel', [path]);
    return { available: true };
  } catch (error) {
    console.error('[ai] no skin retouch:', errorMessage(error));
    return { available: false, reason: 'MODEL_LOAD_FAILED' };
  }
}
