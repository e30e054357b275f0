import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractClothingBeautifyParams, isClothingBeautifyIdentity } from '#shared/process-params';
import type { Stage } from './stage';

export const clothingStage: Stage = {
  name: 'clothing',
  keys: STAGE_PARAM_KEYS.clothing,
  isIdle: (params) => isClothingBeautifyIdentity(extractClothingBeautifyParams(params)),
  run: async ({ rgb }) => ({ rgb }),
};
