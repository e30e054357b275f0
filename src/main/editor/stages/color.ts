import { applyColorGrade } from '../apply-color-grade';
import type { Stage } from './stage';

export const colorStage: Stage = {
  name: 'color',
  // Every key that no other stage owns.
  keys: [],
  // The engine itself hands back a frame that it has nothing to do on.
  isIdle: () => false,
  async run({ rgb, width, height }, params, context) {
    const into = context.takeSpare?.(rgb);
    const {
      rgb: graded,
      warning,
      ...metrics
    } = await applyColorGrade(rgb, width, height, params, {
      ...context,
      into,
    });
    return { rgb: graded, warning, metrics };
  },
};
