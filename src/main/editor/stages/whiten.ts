import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { withoutModel, type Stage } from './stage';

export const whitenStage: Stage = {
  name: 'whiten',
  keys: STAGE_PARAM_KEYS.whiten,
  isIdle: ({ skinWhitenStrength = 0, skinRosyStrength = 0 }) =>
    skinWhitenStrength <= 0 && skinRosyStrength <= 0,
  notApplied: () => '美颜未生效：遮罩不可用',
  run: withoutModel,
};
