import { applyLensDistortion } from '../lens-distortion';
import type { Stage } from './stage';

/** After all that works with masks: those lie on the picture as it was taken. */
export const lensStage: Stage = {
  name: 'lens',
  keys: ['lensDistortion'],
  isIdle: ({ lensDistortion = 0 }) => lensDistortion === 0,
  async run({ rgb, width, height }, { lensDistortion = 0 }, { placement, signal, background, takeSpare }) {
    const start = performance.now();
    const options = { signal, background, into: takeSpare?.(rgb) };
    const bent = await applyLensDistortion(rgb, width, height, lensDistortion, placement, options);
    // Counted with what else bends the picture.
    return { rgb: bent.rgb, metrics: { reshapeMs: performance.now() - start } };
  },
};
