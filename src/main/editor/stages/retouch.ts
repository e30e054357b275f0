import { correctLight } from '#pellux-native';
import { inPlace, withoutSkin, type Stage } from './stage';

export const retouchStage: Stage = {
  reach: () => 0,
  async run(frame, { skinRetouchStrength: strength = 0 }, context) {
    const { skinRetouch: correction } = context.findings;
    if (!correction) return withoutSkin(context.findings, correction);
    const { rgb, width, height } = frame;
    return {
      rgb: await correctLight(rgb, width, height, [{ correction, strength }], inPlace(frame, context)),
    };
  },
};
