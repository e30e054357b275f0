import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { hasAnyFaceReshapeWork } from '#shared/process-params';
import type { Stage } from './stage';

export const reshapeStage: Stage = {
  name: 'reshape',
  keys: STAGE_PARAM_KEYS.reshape,
  isIdle: (params) => !hasAnyFaceReshapeWork(params),
  run: async ({ rgb }) => ({ rgb }),
};
