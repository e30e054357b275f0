import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractClothingBeautifyParams, isClothingBeautifyIdentity } from '#shared/process-params';
import { withoutModel, type Stage } from './stage';

export const clothingStage: Stage = {
  name: 'clothing',
  keys: STAGE_PARAM_KEYS.clothing,
  isIdle: (params) => isClothingBeautifyIdentity(extractClothingBeautifyParams(params)),
  notApplied: () => '衣物去皱未生效：遮罩不可用',
  run: withoutModel,
};
