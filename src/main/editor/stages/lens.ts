import { applyLensDistortion, lensReach } from '../lens-distortion';
import type { Stage } from './stage';

export const lensStage: Stage = {
  looksBeside: () => true,
  reach: ({ lensDistortion = 0 }, { placement }) => lensReach(lensDistortion, placement),
  reads: (_params, { placement }) => placement,
  async run(
    { rgb, width, height },
    { lensDistortion = 0 },
    { placement, photoToBuffer, signal, background, takeSpare },
  ) {
    const options = { photoToBuffer, signal, background, into: takeSpare?.(rgb) };
    const bent = await applyLensDistortion(rgb, width, height, lensDistortion, placement, options);
    return { rgb: bent.rgb };
  },
};
