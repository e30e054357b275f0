import { existsSync } from 'node:fs';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { BridgeRegistry } from '#shared/bridge/registry';
import { DEFAULT_CULLING_CONFIG } from '#shared/culling-types';
import { modelPath } from '../ai/model-files';
import { preferredFaceDetectBackend } from '../editor/face-detectors';
import { yunetPath } from '../editor/yunet-face-detector';
import {
  cancelCulling,
  pauseCulling,
  resumeCulling,
  runCullingJob,
  type CullingSender,
} from './culling-service';
import { isEncoderBundled } from './embedding';
import { receiveEyeBlinkResult } from './eye-exchange';

export function cullingHandlers({
  push,
  onEyeBlinkResult,
}: Pick<BridgeRegistry, 'push' | 'onEyeBlinkResult'>) {
  onEyeBlinkResult(receiveEyeBlinkResult);
  // Without a page, the bridge drops what is pushed.
  const sender: CullingSender = { send: push, isDestroyed: () => false };
  return {
    'culling:defaultConfig': () => ({ ...DEFAULT_CULLING_CONFIG }),
    'culling:health': () => ({
      productVersion: '挑图引擎 1',
      faceBackend: preferredFaceDetectBackend(),
      ...(!yunetPath().includes('yunet') && { faceDetector: '人脸框' }),
      mediapipeFaceAvailable: existsSync(modelPath('mediapipe/models/face_landmarker.task')),
      dinov2Available: isEncoderBundled(),
      commercialBlockers: [],
    }),
    'culling:start': (request) => runCullingJob(sender, request),
    'culling:pause': pauseCulling,
    'culling:resume': resumeCulling,
    'culling:cancel': cancelCulling,
  } satisfies Partial<RequestHandlers>;
}
