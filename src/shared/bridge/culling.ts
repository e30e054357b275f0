/*
 * Declares how the page starts, steers and follows a culling run. Starting sends the whole run
 * request, while pause, resume and cancel send just the run's id; progress is pushed back, and the
 * eye-blink handler is registered locally.
 */
import type {
  CullingConfig,
  CullingHealth,
  CullingProgress,
  CullingResult,
  CullingRunRequest,
  EyeBlinkRequest,
  EyeBlinkResult,
} from '../culling-types';
import { local, push, request } from './entry';

export const culling = {
  defaultConfig: request<CullingConfig>()(() => []),
  health: request<CullingHealth>()(() => []),
  /** Answers when the run has ended. */
  start: request<CullingResult>()((run: CullingRunRequest) => [run]),
  pause: request<void>()((runId: string) => [runId]),
  resume: request<void>()((runId: string) => [runId]),
  cancel: request<void>()((runId: string) => [runId]),
  onProgress: push<CullingProgress>()('culling:progress'),
  onEyeBlinkRequest:
    local<(handler: (request: EyeBlinkRequest) => EyeBlinkResult | Promise<EyeBlinkResult>) => () => void>(),
};
