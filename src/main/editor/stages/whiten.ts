/*
 * Tones bare skin in one native call that takes both strengths, each 0 when not given.
 */
import { toneSkin } from '#pellux-native';
import { inPlace, LACKED_SKIN, withoutSkin, type Stage } from './stage';

export const whitenStage: Stage = {
  reach: () => 0,
  withoutSubject: LACKED_SKIN,
  async run(frame, { skinWhitenStrength: whiten = 0, skinRosyStrength: rosy = 0 }, context) {
    const { bareSkin } = context.findings;
    if (!bareSkin) return withoutSkin(context.findings, bareSkin);
    const { rgb, width, height } = frame;
    // The mask was found on the whole photo; `carry` brings it to where earlier stages moved
    // things.
    const tone = { whiten, rosy, skin: context.carry.plane(bareSkin) };
    return { rgb: await toneSkin(rgb, width, height, tone, inPlace(frame, context)) };
  },
};
