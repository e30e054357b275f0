import type { AspectPresetId, CropRect, EditGeometry } from '#shared/editor-types';
import { flushCurrentPhotoEdits } from './edit-cache';
import { liveParams } from './live-edit';
import { displayGeometry } from './render';
import { scheduleRender } from './render-schedule';
import { state } from './state';

/** Every change of turn, straightening and crop. The canvas applies it, so that mostly nothing is rendered. */
export function changeGeometry(geometry: EditGeometry, cropCommitted = state.cropCommitted) {
  const params = liveParams();
  if (!params) return;
  const shown = JSON.stringify(displayGeometry());
  state.geometry = geometry;
  state.cropCommitted = cropCommitted;
  flushCurrentPhotoEdits();
  // These two follow the frame as it is shown.
  const positional = params.vignette !== 0 || Boolean(params.lensDistortion);
  if (positional && shown !== JSON.stringify(displayGeometry())) scheduleRender();
}

export function rotateClockwise() {}

export function rotateCounterClockwise() {}

export function setStraightenDeg(_degrees: number) {}

export function setCropRect(_crop: CropRect) {}

export function setAspectPreset(_preset: AspectPresetId) {}

export function beginCrop() {}

export function finishCrop() {}

export function resetGeometry() {}
