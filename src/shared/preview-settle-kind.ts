import type { PreviewSettleKind } from './preview-quality';
import { SKIN_BEAUTY_KEYS, type ProcessParams } from './process-params';

/** Below this a new sky can't be seen. */
export const SKY_REPLACE_MIN_STRENGTH = 0.001;

const HEAVY_STRENGTHS = [
  'bgCleanupStrength',
  'bgEvenLightStrength',
  'clothingFineWrinkleStrength',
  'clothingCoarseWrinkleStrength',
  ...SKIN_BEAUTY_KEYS,
] as const satisfies readonly (keyof ProcessParams)[];

/** Which budget the time of a settle render is judged by. */
export function previewSettleKind(
  params: Partial<ProcessParams> | null | undefined,
  active: { faceReshapeActive: boolean; bodySlimActive: boolean },
): PreviewSettleKind {
  if (!params) return 'basic';
  const full =
    active.faceReshapeActive ||
    active.bodySlimActive ||
    replacesSky(params) ||
    Boolean(params.bgReplaceColor) ||
    Boolean(params.localAdjustments?.length) ||
    HEAVY_STRENGTHS.some((key) => (params[key] ?? 0) > 0);
  return full ? 'full' : 'basic';
}

export const replacesSky = ({ skyReplacePreset, skyReplaceStrength }: Partial<ProcessParams>): boolean =>
  Boolean(skyReplacePreset) && (skyReplaceStrength ?? 0) > SKY_REPLACE_MIN_STRENGTH;
