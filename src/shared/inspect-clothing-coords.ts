// Only callers from outside the application use this module.

import {
  areaHaloForViewport,
  MAX_INSPECT_SUPPORT_HALO,
  maskHaloPx,
  maskSupportPixelRect,
  viewportHitsMaskSupport,
  type MaskView,
  type SupportHalo,
} from './inspect-mask-support';
import type { MattePlane } from './matte-types';

export const clothingMaskSupportPixelRect = maskSupportPixelRect;
export const viewportHitsClothingSupport = viewportHitsMaskSupport;

export const inspectClothingSupportHaloPx = (frameWidth: number, frameHeight: number, mask: MattePlane) =>
  maskHaloPx(mask, frameWidth, frameHeight);

export const inspectClothingNeedsFullFrame = (frameWidth: number, frameHeight: number, mask: MattePlane) =>
  inspectClothingSupportHaloPx(frameWidth, frameHeight, mask) > MAX_INSPECT_SUPPORT_HALO;

export function inspectClothingHaloForViewport({
  mask,
  ...view
}: MaskView & { mask: MattePlane; tileSize?: number }): SupportHalo {
  const { frameWidth, frameHeight } = view;
  return areaHaloForViewport(view, maskSupportPixelRect(mask, frameWidth, frameHeight, 0));
}
