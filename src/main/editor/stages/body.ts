import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { extractBodySlimParams, isBodySlimIdentity } from '#shared/process-params';
import { withoutModel, type Stage } from './stage';

export const bodyStage: Stage = {
  name: 'body',
  keys: STAGE_PARAM_KEYS.body,
  isIdle: (params) => isBodySlimIdentity(extractBodySlimParams(params)),
  notApplied: () => '瘦身未生效：缺少人体姿态',
  run: withoutModel,
};
