/*
 * Hands the correction found for the skin, weighted by its strength, to the native engine together
 * with the colour that skin keeps.
 */
import { correctLight } from '#pellux-native';
import { skinColourLeft } from './graded-along';
import { inPlace, LACKED_SKIN, withoutSkin, type Stage } from './stage';

export const retouchStage: Stage = {
  reach: () => 0,
  withoutSubject: LACKED_SKIN,
  async run(frame, params, context) {
    const { skinRetouchStrength: strength = 0 } = params;
    const { skinRetouch: correction } = context.findings;
    // Null with skin present gives an empty result; anything else missing is reported as lacked.
    if (!correction) return withoutSkin(context.findings, correction);
    const { rgb, width, height } = frame;
    const options = { colour: await skinColourLeft(params, context), ...inPlace(frame, context) };
    return { rgb: await correctLight(rgb, width, height, [{ correction, strength }], options) };
  },
};
