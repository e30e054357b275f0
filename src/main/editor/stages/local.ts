import { isDrawnMask } from '#shared/drawn-mask';
import type { Findings } from '#shared/findings';
import { hasLocalRadialBlur, workingLocalLayers, type LocalAdjustmentLayer } from '#shared/local-adjustment';
import type { Size } from '#shared/rect';
import { changesBackground } from '#shared/stages';
import { findingsForMasks } from '#shared/local-mask-needs';
import type { LocalMaskSources } from '#shared/local-mask-types';
import { selectedThings } from '../findings/things';
import { applyLocalAdjustments, looksAround } from '../local-adjust';
import { radialBlurReach } from '../radial-blur';
import { localMaskSources, withinOutline } from '../mask-context-builder';
import { photoIn, type Stage } from './stage';

/** Such a range has its middle, about which its streaks turn, in the whole photo alone. */
const turnsRange = ({ manualMask, ...layer }: LocalAdjustmentLayer) =>
  hasLocalRadialBlur(layer) && manualMask !== undefined && !isDrawnMask(manualMask);

/** A layer sees what the ones before it have done around a pixel. */
function layerReach(layer: LocalAdjustmentLayer, frame: Size): number {
  if (turnsRange(layer)) return Infinity;
  const { radialBlurAmount, radialBlurMode } = layer;
  const streak = radialBlurReach(radialBlurAmount, radialBlurMode, Math.hypot(frame.width, frame.height));
  return streak + (looksAround(layer) ? 32 : 0);
}

/** Not that the photo is without it, which has been looked for. */
const lacksSource = (layer: LocalAdjustmentLayer, findings: Findings, { artifacts }: LocalMaskSources) =>
  findingsForMasks([layer]).some((name) => findings[name] === undefined) ||
  (layer.samPoints !== undefined && !artifacts?.[layer.maskArtifactId!]);

export const localStage: Stage = {
  looksBeside: (params) => workingLocalLayers(params).some(turnsRange),
  reach(params, { placement, photoToBuffer }) {
    const frame = placement
      ? { width: placement.frameWidth, height: placement.frameHeight }
      : photoIn(photoToBuffer);
    return workingLocalLayers(params).reduce((sum, layer) => sum + layerReach(layer, frame), 0);
  },
  async run({ rgb, width, height }, params, context) {
    const { findings, carry, photoToBuffer, placement, signal, background, takeSpare, giveBack } = context;
    const layers = workingLocalLayers(params);
    const selections = findings.things ? await selectedThings(findings.things, layers) : {};
    const found = changesBackground(params) ? withinOutline(findings) : findings;
    const masks = localMaskSources(found, carry, selections);
    const adjusted = await applyLocalAdjustments(rgb, width, height, {
      layers,
      masks,
      photoToBuffer,
      placement,
      signal,
      background,
      takeSpare,
      giveBack,
    });
    const lacked = layers
      .filter((layer) => lacksSource(layer, findings, masks))
      .map(({ name }) => `局部调整「${name}」未生效：遮罩不可用`);
    return { rgb: adjusted, ...(lacked.length > 0 && { lacked }) };
  },
};
