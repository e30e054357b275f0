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
import { isLargestCrop, largestCrop, levelledCrop } from '#shared/crop-fit';
import { replacesSky } from '#shared/process-params';
import { flushCurrentPhotoEdits } from './edit-cache';
import { cropBox, cropRatio, displayGeometry, previewSize } from './framing';
import { liveDisplay, liveParams } from './live-edit';
import { lookAgainWhereNobodyWas } from './portrait';
import { scheduleRender } from './render-schedule';
import { state, type AdjustTab, type EditorState } from './state';

type Framing = Pick<EditorState, 'geometry' | 'cropCommitted' | 'confirmedGeometry' | 'activeAdjustTab'>;

/** The canvas applies it, so that mostly nothing is rendered. */
function reframe(changes: Partial<Framing>) {
  const shown = JSON.stringify(displayGeometry());
  const { rotation } = state.geometry;
  Object.assign(state, changes);
  flushCurrentPhotoEdits();
  if (rotation !== state.geometry.rotation) lookAgainWhereNobodyWas();
  const params = liveParams();
  // The vignette, the lens correction and a new sky follow the frame as it is shown.
  const positional =
    params && (params.vignette !== 0 || Boolean(params.lensDistortion) || replacesSky(params));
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

/** The setter counts the black corners of a levelled photo in. */
export function chooseAspect(id: AspectPresetId) {
  setAspectPreset(id);
  const ratio = cropRatio();
  if (ratio && state.geometry.straightenDeg)
    change({ crop: largestCrop(previewSize(), state.geometry, ratio) });
}

/** The geometry that levelling has led to, and where it began. */
let levelling: { from: EditGeometry; to: EditGeometry } | null = null;

/** The crop stays within the picture. Turned back, the photo has all of it again. */
export function straightenPhoto(degrees: number) {
  const from = levelling?.to === state.geometry ? levelling.from : state.geometry;
  const straightenDeg = clampStraightenDeg(degrees);
  change({ straightenDeg, crop: from.crop && cropAt(straightenDeg, from, from.crop) });
  levelling = { from, to: state.geometry };
}

function cropAt(straightenDeg: number, from: EditGeometry, crop: CropRect): CropRect {
  if (straightenDeg === from.straightenDeg) return crop;
  // What nobody has made smaller grows again as well.
  return isLargestCrop(previewSize(), from)
    ? largestCrop(previewSize(), { ...from, straightenDeg }, cropRatio(from.aspectPreset))
    : levelledCrop(previewSize(), from, straightenDeg);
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
  change({ crop: cropBox() }, { cropCommitted: true, activeAdjustTab: 'basic' });
}

export function resetGeometry() {
  change(defaultGeometry(), { cropCommitted: false });
}
