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
import { liveDisplay, liveParams } from './live-edit';
import { displayGeometry } from './render';
import { scheduleRender } from './render-schedule';
import { state, type AdjustTab, type EditorState } from './state';

const WHOLE_FRAME: CropRect = { x: 0, y: 0, width: 1, height: 1 };

type Framing = Pick<EditorState, 'geometry' | 'cropCommitted' | 'confirmedGeometry' | 'activeAdjustTab'>;

/** The canvas applies it, so that mostly nothing is rendered. */
function reframe(changes: Partial<Framing>) {
  const shown = JSON.stringify(displayGeometry());
  Object.assign(state, changes);
  flushCurrentPhotoEdits();
  const params = liveParams();
  // The vignette and the lens correction follow the frame as it is shown.
  const positional = params && (params.vignette !== 0 || Boolean(params.lensDistortion));
  if (positional && shown !== JSON.stringify(displayGeometry())) scheduleRender();
}

function change(geometry: Partial<EditGeometry>, more?: Partial<Framing>) {
  if (liveParams()) reframe({ geometry: { ...state.geometry, ...geometry }, ...more });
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
  const { geometry, cropCommitted } = liveDisplay();
  const confirmedGeometry = cropCommitted ? geometry : null;
  reframe({ activeAdjustTab: 'crop', cropCommitted: false, confirmedGeometry });
}

export function setActiveAdjustTab(activeAdjustTab: AdjustTab) {
  const leaves = activeAdjustTab !== 'crop';
  reframe({ activeAdjustTab, ...(leaves && { cropCommitted: liveDisplay().cropCommitted }) });
}

export function finishCrop() {
  change({ crop: state.geometry.crop ?? WHOLE_FRAME }, { cropCommitted: true, activeAdjustTab: 'basic' });
}

export function resetGeometry() {
  change(defaultGeometry(), { cropCommitted: false });
}
