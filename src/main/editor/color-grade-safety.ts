import type { ColorGradeSafetyProfile } from '#shared/auto-color-types';
import type { AiAesthetic } from '#shared/layered-color-grade';

/** For a preview: whether it stands on an AI result. */
export const safetyProfileForAutoColorBase = (base: object | null): ColorGradeSafetyProfile =>
  base ? 'auto-dominant' : 'manual';

interface RecipeFacts {
  safetyProfile?: ColorGradeSafetyProfile;
  autoColorApplied?: boolean;
  aiAesthetic?: AiAesthetic | null;
}

/** For a grade from the stored edit alone. Moves of hue bands don't count: the user's own are not guarded. */
export const safetyProfileForStatelessExport = (recipe?: RecipeFacts | null): ColorGradeSafetyProfile =>
  recipe?.safetyProfile ?? (recipe?.autoColorApplied || recipe?.aiAesthetic ? 'auto-dominant' : 'manual');
