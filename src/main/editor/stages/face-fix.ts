import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { withoutModel, type Stage } from './stage';

export const faceFixStage: Stage = {
  name: 'faceFix',
  keys: STAGE_PARAM_KEYS.faceFix,
  isIdle: ({ deoilStrength = 0, darkCircleStrength = 0, neckSmoothStrength = 0 }) =>
    deoilStrength <= 0 && darkCircleStrength <= 0 && neckSmoothStrength <= 0,
  notApplied: () => '美颜未生效：遮罩不可用',
  run: withoutModel,
};
