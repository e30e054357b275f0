import { correctLight } from '#pellux-native';
import { extractClothingBeautifyParams } from '#shared/process-params';
import { foldShares, maskOfScope } from '../clothing-beautify';
import type { Stage } from './stage';

export const clothingStage: Stage = {
  reach: () => 0,
  async run({ rgb, width, height, owned }, params, { findings, carry, photoToBuffer, ...context }) {
    const { clothing, clothFolds } = findings;
    if (!clothing || !clothFolds)
      return clothing === null || clothFolds === null ? {} : { lacked: ['衣物去皱未生效：遮罩不可用'] };
    const beauty = extractClothingBeautifyParams(params);
    const folds = { fine: carry.correction(clothFolds.fine), coarse: carry.correction(clothFolds.coarse) };
    const shares = foldShares(folds, beauty, carry.plane(maskOfScope(clothing, beauty.clothingScope)));
    const { signal, background, takeSpare } = context;
    const into = owned ? rgb : takeSpare?.(rgb);
    return {
      rgb: await correctLight(rgb, width, height, shares, { photoToBuffer, signal, background, into }),
    };
  },
};
