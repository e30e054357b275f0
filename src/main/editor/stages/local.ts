import type { Findings } from '#shared/findings';
import {
  workingLocalLayers,
  type LocalAdjustmentLayer,
  type LocalGradeParams,
} from '#shared/local-adjustment';
import { findingsForMasks } from '#shared/local-mask-needs';
import { applyLocalAdjustments } from '../local-adjust';
import { localMaskSources } from '../mask-context-builder';
import type { Stage } from './stage';

/** Those look 32 pixels around; a layer sees what the ones before it have done there. */
const LOOKING_AROUND: readonly (keyof LocalGradeParams)[] = [
  'highlights',
  'shadows',
  'texture',
  'clarity',
  'dehaze',
];

const layerReach = ({ params }: LocalAdjustmentLayer): number =>
  LOOKING_AROUND.some((key) => params[key] !== 0) ? 32 : 0;

/** Not that the photo is without it, which has been looked for. */
const lacksSource = (layer: LocalAdjustmentLayer, findings: Findings) =>
  findingsForMasks([layer]).some((name) => findings[name] === undefined);

export const localStage: Stage = {
  reach: (params) => workingLocalLayers(params).reduce((sum, layer) => sum + layerReach(layer), 0),
  async run({ rgb, width, height }, params, context) {
    const { findings, carry, photoToBuffer, placement, signal, background, takeSpare, giveBack } = context;
    const layers = workingLocalLayers(params);
    const adjusted = await applyLocalAdjustments(rgb, width, height, {
      layers,
      masks: localMaskSources(findings, carry),
      photoToBuffer,
      placement,
      signal,
      background,
      takeSpare,
      giveBack,
    });
    const lacked = layers
      .filter((layer) => lacksSource(layer, findings))
      .map(({ name }) => `局部调整「${name}」未生效：遮罩不可用`);
    return { rgb: adjusted, ...(lacked.length > 0 && { lacked }) };
  },
};
