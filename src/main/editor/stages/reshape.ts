import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { hasAnyFaceReshapeWork } from '#shared/process-params';
import { withoutModel, type Stage } from './stage';

export const reshapeStage: Stage = {
  name: 'reshape',
  keys: STAGE_PARAM_KEYS.reshape,
  isIdle: (params) => !hasAnyFaceReshapeWork(params),
  notApplied: () => '美型未生效：缺少人脸关键点',
  run: withoutModel,
};
