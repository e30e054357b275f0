import type { LocalGradeParams, RadialBlurMode } from '#shared/local-adjustment';

// Local layers can't be edited yet: no panel calls these.

export function updateLocalLayerParams(_layerId: string, _patch: Partial<LocalGradeParams>) {}

export function updateLocalLayerOpacity(_layerId: string, _opacity: number) {}

export function updateLocalLayerRadialBlur(
  _layerId: string,
  _patch: { radialBlurAmount?: number; radialBlurMode?: RadialBlurMode },
) {}
