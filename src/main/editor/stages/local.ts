import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import { withoutModel, type Stage } from './stage';

export const localStage: Stage = {
  name: 'local',
  keys: STAGE_PARAM_KEYS.local,
  isIdle: ({ localAdjustments = [] }) => !localAdjustments.some(({ enabled }) => enabled),
  notApplied: () => '局部调整未生效：遮罩不可用',
  run: withoutModel,
};
