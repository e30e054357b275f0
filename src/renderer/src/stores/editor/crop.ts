import {
  ASPECT_PRESETS,
  centeredCropForAspect,
  clampStraightenDeg,
  defaultGeometry,
  rotatedDimensions,
  type AspectPresetId,
  type CropRect,
  type EditGeometry,
  type Rotation,
} from '#shared/editor-types';
import { flushCurrentPhotoEdits } from './edit-cache';
import { liveParams } from './live-edit';
import { displayGeometry } from './render';
import { scheduleRender } from './render-schedule';
import { state } from './state';

const WHOLE_FRAME: CropRect = { x: 0, y: 0, width: 1, height: 1 };

/** The canvas applies it, so that mostly nothing is rendered. */
function change(geometry: Partial<EditGeometry>, cropCommitted = state.cropCommitted) {
  const params = liveParams();
  if (!params) return;
  const shown = JSON.stringify(displayGeometry());
  state.geometry = { ...state.geometry, ...geometry };
  state.cropCommitted = cropCommitted;
  flushCurrentPhotoEdits();
  // The vignette and the lens correction follow the frame as it is shown.
  const positional = params.vignette !== 0 || Boolean(params.lensDistortion);
  if (positional && shown !== JSON.stringify(displayGeometry())) scheduleRender();
}

/** Crop and straightening belong to the frame as it stood. */
function turn(degrees: number) {
  const rotation = ((state.geometry.rotation + degrees) % 360) as Rotation;
  change({ ...defaultGeometry(), rotation });
}

export const rotateClockwise = () => turn(90);
export const rotateCounterClockwise = () => turn(270);

export function setStraightenDeg(degrees: number) {
  change({ straightenDeg: clampStraightenDeg(degrees) });
}

export function setCropRect(crop: CropRect) {
  change({ crop });
}

export function setAspectPreset(id: AspectPresetId) {
  const preset = ASPECT_PRESETS.find((known) => known.id === id);
  if (!preset) return;
  if (id === 'free') return change({ aspectPreset: id });
  const { rotation, straightenDeg } = state.geometry;
  const frame = rotatedDimensions(state.previewWidth, state.previewHeight, rotation, straightenDeg);
  const ratio = preset.ratio ?? frame.width / frame.height;
  change({ aspectPreset: id, crop: centeredCropForAspect(frame.width, frame.height, ratio) });
}

export function beginCrop() {
  change({}, false);
  state.activeAdjustTab = 'crop';
}

export function finishCrop() {
  if (!liveParams()) return;
  state.activeAdjustTab = 'basic';
  change({ crop: state.geometry.crop ?? WHOLE_FRAME }, true);
}

export function resetGeometry() {
  change(defaultGeometry(), false);
}
