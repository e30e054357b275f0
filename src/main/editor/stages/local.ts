import { mapPoint } from '#shared/affine-map';
import { isDrawnMask } from '#shared/drawn-mask';
import type { Findings } from '#shared/findings';
import { hasLocalRadialBlur, workingLocalLayers, type LocalAdjustmentLayer } from '#shared/local-adjustment';
import type { ProcessParams } from '#shared/process-params';
import { grown, type Point, type Rect } from '#shared/rect';
import { changesBackground } from '#shared/stages';
import { findingsForMasks } from '#shared/local-mask-needs';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import { knownSelections, selectedThings } from '../findings/things';
import { applyLocalAdjustments, looksAround, middleOfLayer } from '../local-adjust';
import { radialBlurReach } from '../radial-blur';
import { localMaskSources, withinOutline } from '../mask-context-builder';
import { photoIn, type RenderContext, type Stage } from './stage';

/** Such a range has its middle, about which its streaks turn, in the whole photo alone. */
const turnsRange = ({ manualMask, ...layer }: LocalAdjustmentLayer) =>
  hasLocalRadialBlur(layer) && manualMask !== undefined && !isDrawnMask(manualMask);

/** Streaks are the longer, the farther from their middle they are. */
function layerReach(layer: LocalAdjustmentLayer, distance: () => number): number {
  if (turnsRange(layer)) return Infinity;
  const { radialBlurAmount, radialBlurMode } = layer;
  const streak = hasLocalRadialBlur(layer)
    ? radialBlurReach(radialBlurAmount, radialBlurMode, distance())
    : 0;
  return streak + (looksAround(layer) ? 32 : 0);
}

const farthestFrom = ({ x, y }: Point, part: Rect) =>
  Math.hypot(Math.max(x - part.x, part.x + part.width - x), Math.max(y - part.y, part.y + part.height - y));

const masksOf = (
  params: Partial<ProcessParams>,
  { findings, carry }: RenderContext,
  selections: Readonly<Record<string, MattePlane>>,
): LocalMaskSources =>
  localMaskSources(changesBackground(params) ? withinOutline(findings) : findings, carry, selections);

/** Not that the photo is without it, which has been looked for. */
const lacksSource = (layer: LocalAdjustmentLayer, findings: Findings, { artifacts }: LocalMaskSources) =>
  findingsForMasks([layer]).some((name) => findings[name] === undefined) ||
  (layer.samPoints !== undefined && !artifacts?.[layer.maskArtifactId!]);

export const localStage: Stage = {
  looksBeside: (params) => workingLocalLayers(params).some(turnsRange),
  reach(params, context, part) {
    const { placement, photoToBuffer } = context;
    const photo = photoIn(photoToBuffer);
    const masks = masksOf(params, context, knownSelections(context.findings.things));
    const frame = placement ? { width: placement.frameWidth, height: placement.frameHeight } : photo;
    // A layer sees what the ones before it have done around a pixel.
    return workingLocalLayers(params).reduceRight((sum, layer) => {
      const distance = () => {
        const middle = part && middleOfLayer(layer, masks, photo);
        return middle
          ? farthestFrom(mapPoint(photoToBuffer, middle), grown(part, sum))
          : Math.hypot(frame.width, frame.height);
      };
      return sum + layerReach(layer, distance);
    }, 0);
  },
  async run({ rgb, width, height }, params, context) {
    const { findings, photoToBuffer, placement, signal, background, takeSpare, giveBack } = context;
    const layers = workingLocalLayers(params);
    const selections = findings.things ? await selectedThings(findings.things, layers) : {};
    const masks = masksOf(params, context, selections);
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
