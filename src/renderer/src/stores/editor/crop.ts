import { watch } from 'vue';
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
import { lookAgainAfterTurn } from './portrait';
import { scheduleRender } from './render-schedule';
import { state, type AdjustTab, type EditorState } from './state';

type Framing = Pick<
  EditorState,
  'geometry' | 'cropCommitted' | 'activeAdjustTab' | 'framingsBefore' | 'framingsUndone'
>;

/** The canvas applies it, so that mostly nothing is rendered. */
function reframe(changes: Partial<Framing>) {
  const shown = JSON.stringify(displayGeometry());
  const { rotation } = state.geometry;
  Object.assign(state, changes);
  flushCurrentPhotoEdits();
  if (rotation !== state.geometry.rotation) lookAgainAfterTurn();
  const params = liveParams();
  // The vignette, the lens correction and a new sky follow the frame as it is shown.
  const positional =
    params && (params.vignette !== 0 || Boolean(params.lensDistortion) || replacesSky(params));
  if (positional && shown !== JSON.stringify(displayGeometry())) scheduleRender();
}

function change(geometry: Partial<EditGeometry>, more?: Partial<Framing>, run?: string) {
  if (!liveParams()) return;
  const next = { ...state.geometry, ...geometry };
  reframe({ geometry: next, ...more, ...stepTo(next, run) });
}

// The framing is no part of the other steps: in the crop tool, the keys go through its own.

const MAX_FRAMINGS = 30;
/** A key that is held repeats faster. */
const RUN_ENDS_MS = 600;

/** What the hand is doing without a pause, and what it has led to: that is one step. */
let handRun: { name?: string; to: EditGeometry; at: number } | null = null;
watch(
  () => state.pointerInteractionActive,
  () => (handRun = null),
  { flush: 'sync' },
);

function stepTo(next: EditGeometry, run?: string): Partial<Framing> {
  const now = performance.now();
  const goesOn =
    run !== undefined &&
    handRun?.name === run &&
    handRun.to === state.geometry &&
    (state.pointerInteractionActive || now - handRun.at < RUN_ENDS_MS);
  handRun = { name: run, to: next, at: now };
  if (goesOn || JSON.stringify(next) === JSON.stringify(state.geometry)) return {};
  return {
    framingsBefore: [...state.framingsBefore, state.geometry].slice(-MAX_FRAMINGS),
    framingsUndone: [],
  };
}

type Steps = 'framingsBefore' | 'framingsUndone';

/** Answers whether there was a step to go. */
const goThrough = (from: Steps, back: Steps) => (): boolean => {
  const next = state[from].at(-1);
  if (!next || !liveParams()) return false;
  const steps = { [from]: state[from].slice(0, -1), [back]: [...state[back], state.geometry] };
  reframe({ geometry: next, ...steps });
  return true;
};
export const undoFraming = goThrough('framingsBefore', 'framingsUndone');
export const redoFraming = goThrough('framingsUndone', 'framingsBefore');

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
  change({ crop }, {}, 'crop');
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
  const ratio = cropRatio(id);
  if (!ratio || !state.geometry.straightenDeg) return setAspectPreset(id);
  change({ aspectPreset: id, crop: largestCrop(previewSize(), state.geometry, ratio) });
}

/** The geometry that levelling has led to, and where it began. */
let levelling: { from: EditGeometry; to: EditGeometry } | null = null;

/** The crop stays within the picture. Turned back, the photo has all of it again. */
export function straightenPhoto(degrees: number) {
  const from = levelling?.to === state.geometry ? levelling.from : state.geometry;
  const straightenDeg = clampStraightenDeg(degrees);
  change({ straightenDeg, crop: from.crop && cropAt(straightenDeg, from, from.crop) }, {}, 'level');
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
  reframe({ activeAdjustTab: 'crop', cropCommitted: false });
}

export function setActiveAdjustTab(activeAdjustTab: AdjustTab) {
  reframe({ activeAdjustTab, ...(activeAdjustTab !== 'crop' && liveDisplay()) });
}

export function finishCrop() {
  change({ crop: cropBox() }, { cropCommitted: true, activeAdjustTab: 'basic' });
}

export function resetGeometry() {
  change(defaultGeometry(), { cropCommitted: false });
}
