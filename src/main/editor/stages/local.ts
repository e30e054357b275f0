import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import type { Stage } from './stage';

export const localStage: Stage = {
  name: 'local',
  keys: STAGE_PARAM_KEYS.local,
  isIdle: ({ localAdjustments = [] }) => !localAdjustments.some(({ enabled }) => enabled),
  run: async ({ rgb }) => ({ rgb }),
};
