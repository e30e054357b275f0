import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { withoutModel, type Stage } from './stage';

export const retouchStage: Stage = {
  name: 'retouch',
  keys: STAGE_PARAM_KEYS.retouch,
  isIdle: ({ skinRetouchStrength = 0 }) => skinRetouchStrength <= 0,
  notApplied: () => '美颜未生效：遮罩不可用',
  run: withoutModel,
};
