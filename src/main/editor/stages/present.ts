import { lastRgbaQuantizeRanOffMain, quantizeSrgbToRgba8OffMain } from '../quantize-rgba-worker-host';
import type { Stage } from './stage';

export const presentStage: Stage = {
  name: 'present',
  keys: [],
  isIdle: () => false,
  async run({ rgb, width, height, owned }, _params, { rgba }) {
    const start = performance.now();
    const pixels = await quantizeSrgbToRgba8OffMain(rgb, width, height, { transferInput: owned, into: rgba });
    return {
      pixels,
      metrics: { rgbaLoopMs: performance.now() - start, rgbaOffMain: lastRgbaQuantizeRanOffMain() },
    };
  },
};
