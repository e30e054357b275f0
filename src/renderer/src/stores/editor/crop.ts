import type { AspectPresetId, CropRect } from '#shared/editor-types';

export function rotateClockwise() {}

export function rotateCounterClockwise() {}

export function setStraightenDeg(_degrees: number) {}

export function setCropRect(_crop: CropRect) {}

export function setAspectPreset(_preset: AspectPresetId) {}

export function beginCrop() {}

export function finishCrop() {}

export function resetGeometry() {}
