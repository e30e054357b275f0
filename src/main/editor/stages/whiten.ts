import { STAGE_PARAM_KEYS } from '#shared/preview-stage';
import type { Stage } from './stage';

export const whitenStage: Stage = {
  name: 'whiten',
  keys: STAGE_PARAM_KEYS.whiten,
  isIdle: ({ skinWhitenStrength = 0, skinRosyStrength = 0 }) =>
    skinWhitenStrength <= 0 && skinRosyStrength <= 0,
  run: async ({ rgb }) => ({ rgb }),
};
