// Only callers from outside the application use this module.

import type { FaceGeom } from './face-geom';
import {
  MAX_INSPECT_SUPPORT_HALO,
  maskHaloPx,
  maskSupportPixelRect,
  supportHaloForViewport,
  viewportHitsMaskSupport,
  type SupportHalo,
} from './inspect-mask-support';
import {
  faceSupportPixelRect,
  inspectReshapeSupportHaloPx,
  viewportHitsFaceReshapeSupport,
  type FacesView,
} from './inspect-reshape-coords';
import type { SkinAlphaGridLike } from './matte-types';

export interface SkinView extends FacesView {
  skinAlpha: SkinAlphaGridLike | null;
}

export const inspectBeautySupportHaloPx = (
  frameWidth: number,
  frameHeight: number,
  skinAlpha: SkinAlphaGridLike | null,
  faces: readonly FaceGeom[],
): number =>
  Math.max(
    inspectReshapeSupportHaloPx(frameWidth, faces),
    skinAlpha ? maskHaloPx(skinAlpha, frameWidth, frameHeight) : 0,
  );

export const inspectBeautyNeedsFullFrame = (...photo: Parameters<typeof inspectBeautySupportHaloPx>) =>
  inspectBeautySupportHaloPx(...photo) > MAX_INSPECT_SUPPORT_HALO;

export const viewportHitsBeautySupport = ({ skinAlpha, ...view }: SkinView): boolean =>
  viewportHitsFaceReshapeSupport(view) ||
  (skinAlpha !== null && viewportHitsMaskSupport({ ...view, mask: skinAlpha }));

export function inspectBeautyHaloForViewport({
  skinAlpha,
  faces,
  ...view
}: SkinView & { tileSize?: number }): SupportHalo {
  const { frameWidth, frameHeight } = view;
  return supportHaloForViewport({
    ...view,
    areas: [
      ...(skinAlpha ? [maskSupportPixelRect(skinAlpha, frameWidth, frameHeight, 0)] : []),
      ...faces.map((face) => faceSupportPixelRect(face, frameWidth, frameHeight, 0)),
    ],
    halo: inspectBeautySupportHaloPx(frameWidth, frameHeight, skinAlpha, faces),
  });
}
