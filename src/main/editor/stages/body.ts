import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractBodySlimParams, isBodySlimIdentity } from '#shared/process-params';
import type { Stage } from './stage';

export const bodyStage: Stage = {
  name: 'body',
  keys: STAGE_PARAM_KEYS.body,
  isIdle: (params) => isBodySlimIdentity(extractBodySlimParams(params)),
  run: async ({ rgb }) => ({ rgb }),
};
