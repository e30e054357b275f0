import type { ProcessParams } from '#shared/process-params';
import { applyColorGrade } from '../apply-color-grade';
import { colorGradeProfile } from '../color-grade-cache';
import { styleLutNeedsPersonProtect } from '../style-lut-person-protect';
import { styleLutRevision } from '../style-lut-presets';
import type { Stage } from './stage';

export const colorStage: Stage = {
  // The detail tools and the highlights look around.
  reach: () => 32,
  reads: async (params, { safetyProfile = 'manual', aiAesthetic, placement }) => [
    colorGradeProfile(safetyProfile, aiAesthetic),
    // Of the colour tools the vignette alone asks where a pixel lies in the frame on show.
    params.vignette ? placement : null,
    await lookRevision(params),
  ],
  async run({ rgb, width, height }, params, context) {
    const into = context.rgba ?? context.takeSpare?.(rgb);
    const {
      rgb: graded,
      warning,
      ...metrics
    } = await applyColorGrade(rgb, width, height, params, {
      ...context,
      personMask: context.findings.person ?? undefined,
      into,
    });
    const made = graded instanceof Float32Array ? { rgb: graded } : { pixels: graded };
    return { ...made, warning, metrics };
  },
};

/** Another one when the look's file has changed, or has gone. */
async function lookRevision(params: Partial<ProcessParams>): Promise<string | null> {
  if (!styleLutNeedsPersonProtect(params)) return null;
  return styleLutRevision(params.styleLutPath!).catch(() => null);
}
