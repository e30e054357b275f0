import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractImageBeautifyParams, isImageBeautifyIdentity } from '#shared/process-params';
import type { Stage } from './stage';

export const imageStage: Stage = {
  name: 'image',
  keys: STAGE_PARAM_KEYS.image,
  isIdle: (params) => isImageBeautifyIdentity(extractImageBeautifyParams(params)),
  run: async ({ rgb }) => ({ rgb }),
};
