import { replacesSky } from '#shared/preview-settle-kind';
import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractImageBeautifyParams, isImageBeautifyIdentity } from '#shared/process-params';
import { withoutModel, type Stage } from './stage';

export const imageStage: Stage = {
  name: 'image',
  keys: STAGE_PARAM_KEYS.image,
  isIdle: (params) => isImageBeautifyIdentity(extractImageBeautifyParams(params)),
  notApplied: (params) => `${replacesSky(params) ? '换天空' : '背景处理'}未生效：遮罩不可用`,
  run: withoutModel,
};
