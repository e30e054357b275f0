import type { GradeSnapshot } from '#shared/layered-color-grade';
import type { ProcessParams } from '#shared/process-params';
import { clearAutoColorBase } from './ai-color-base';
import { counters, sameNavigation } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import { liveParams, syncParamsFromLayers } from './live-edit';
import { developDifferently } from './raw-decode';
import { renderEdit, scheduleRender } from './render-schedule';
import { state } from './state';
import { captureUndoBase, commitImmediateUndo } from './undo-steps';

/** What gives way to something else; the rest of the edit stays. */
type EditChange = Partial<GradeSnapshot>;

/**
 * One of many changes, such as a slider's move: they become one step, are saved and get their full frame once the
 * hand rests. With `liveColor` small frames follow it.
 */
export function changeEditWhileMoving(change: EditChange, { liveColor = false } = {}) {
  if (!liveParams() || counters.pointerFromBefore) return;
  captureUndoBase();
  show(change);
  scheduleRender({ liveColor });
}

export const changeParamsWhileMoving = (patch: Partial<ProcessParams>, options?: { liveColor: boolean }) =>
  changeEditWhileMoving({ params: { ...state.params!, ...patch } }, options);

/** A change that is a step by itself. Settles when it shows. */
export async function changeEditAsStep(change: EditChange) {
  const current = sameNavigation();
  const { hasFrame } = await takeStep(change);
  if (current() && !hasFrame) await renderEdit();
}

/** Leaves the frame to the caller, who may have more to do first. */
export async function takeStep(change: EditChange) {
  if (!liveParams()) return { hasFrame: false };
  const { display, rawChoices } = change;
  commitImmediateUndo({ withGeometry: display !== undefined, ...(state.rawMeta && { rawChoices }) });
  return applyChange(change);
}

/** The state shows it at once; the session follows, with a frame if the photo had to be developed anew. */
export async function applyChange({ rawChoices, ...change }: EditChange) {
  const hadAutoColor = state.autoColorApplied;
  show(change);
  flushCurrentPhotoEdits();
  if (counters.leftUnopened) Object.assign(counters.leftUnopened, rawChoices);
  const developed = developDifferently(rawChoices);
  await Promise.all([hadAutoColor && !state.autoColorApplied && clearAutoColorBase(), developed]);
  return { hasFrame: developed !== undefined };
}

function show({ display, ...grade }: Omit<EditChange, 'rawChoices'>) {
  // A framing that comes with another step is taken back with that one.
  Object.assign(state, grade, display, display && { framingsBefore: [], framingsUndone: [] });
  syncParamsFromLayers();
}
