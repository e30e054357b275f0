import { expect, test } from 'vitest';
import { earliestDirtyStage, type PreviewStageName } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import { colorGradeFingerprint } from './color-grade-cache';

const base: Partial<ProcessParams> = {
  exposure: 0,
  perFaceReshape: { 0: { slimFace: 1, chin: 2 } as never },
};

test.each<[Record<string, unknown>, PreviewStageName]>([
  [{ perFaceReshape: { 0: { chin: 2, slimFace: 1 } } }, 'present'],
  [{ somethingNew: 0 }, 'color'],
  [{ lensDistortion: 0.3 }, 'color'],
  [{ exposure: 0.5, slimFace: 0.3 }, 'color'],
  [{ skinRetouchStrength: 0.5, localAdjustments: [] }, 'retouch'],
  [{ neckSmoothStrength: 0.5 }, 'faceFix'],
  [{ skinRosyStrength: 0.5 }, 'whiten'],
  [{ slimFace: 0.3 }, 'reshape'],
  [{ longLeg: 0.3 }, 'body'],
  [{ clothingScope: 'upper' }, 'clothing'],
  [{ skyReplacePreset: 'blue' }, 'image'],
  [{ localAdjustments: [] }, 'local'],
])('%o is worked on from "%s" on', (changes, stage) => {
  expect(earliestDirtyStage(base, { ...base, ...changes })).toBe(stage);
  // Lens distortion is corrected outside the cached frames.
  const sameColours = stage !== 'color' || 'lensDistortion' in changes;
  expect(colorGradeFingerprint({ ...base, ...changes }) === colorGradeFingerprint(base)).toBe(sameColours);
});
