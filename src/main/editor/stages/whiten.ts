import { toneSkin } from '#pellux-native';
import { withoutSkin, type Stage } from './stage';

export const whitenStage: Stage = {
  reach: () => 0,
  async run({ rgb, width, height, owned }, params, { findings, carry, photoToBuffer, ...context }) {
    const { skinWhitenStrength: whiten = 0, skinRosyStrength: rosy = 0 } = params;
    const { bareSkin } = findings;
    if (!bareSkin) return withoutSkin(findings);
    const { signal, background, takeSpare } = context;
    const into = owned ? rgb : takeSpare?.(rgb);
    const tone = { whiten, rosy, skin: carry.plane(bareSkin) };
    return { rgb: await toneSkin(rgb, width, height, tone, { photoToBuffer, signal, background, into }) };
  },
};
