import type { EyeBlinkRequest, EyeBlinkResult } from '../culling-types';
import { local } from './entry';

export const culling = {
  onEyeBlinkRequest:
    local<(handler: (request: EyeBlinkRequest) => EyeBlinkResult | Promise<EyeBlinkResult>) => () => void>(),
};
