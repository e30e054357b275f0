import { applyColorGrade } from '../apply-color-grade';
import type { Stage } from './stage';

export const colorStage: Stage = {
  // The detail tools and the highlights look around.
  reach: () => 32,
  async run({ rgb, width, height }, params, context) {
    const into = context.takeSpare?.(rgb);
    const {
      rgb: graded,
      warning,
      ...metrics
    } = await applyColorGrade(rgb, width, height, params, {
      ...context,
      personMask: context.findings.person ?? undefined,
      into,
    });
    return { rgb: graded, warning, metrics };
  },
};
