import type { GradeSnapshot } from '#shared/layered-color-grade';
import type { ProcessParams } from '#shared/process-params';
import { clearAutoColorBase } from './ai-color-base';
import { counters, sameNavigation } from './counters';
import { liveParams, syncParamsFromLayers } from './live-edit';
import { renderEdit, scheduleRender } from './render-schedule';
import { state } from './state';
import { captureUndoBase, commitImmediateUndo } from './undo-steps';

/** The records that give way to others; the rest of the edit stays. */
type EditChange = Partial<Omit<GradeSnapshot, 'display'> & NonNullable<GradeSnapshot['display']>>;

/**
 * One of many changes, such as a slider's move: they become one step, are saved and get their full frame once the
 * hand rests. With `liveColor` small frames follow it.
 */
export function changeEditWhileMoving(change: EditChange, { liveColor = false } = {}) {
  if (!liveParams() || counters.pointerFromBefore) return;
  captureUndoBase();
  apply(change);
  scheduleRender({ liveColor });
}

export const changeParamsWhileMoving = (patch: Partial<ProcessParams>, options?: { liveColor: boolean }) =>
  changeEditWhileMoving({ params: { ...state.params!, ...patch } }, options);

/** A change that is a step by itself. Settles when it shows. */
export async function changeEditAsStep(change: EditChange) {
  if (!liveParams()) return;
  const current = sameNavigation();
  const hadAutoColor = state.autoColorApplied;
  commitImmediateUndo({ withGeometry: change.geometry !== undefined });
  apply(change);
  if (hadAutoColor && !state.autoColorApplied) await clearAutoColorBase();
  if (current()) await renderEdit();
}

function apply(change: EditChange) {
  Object.assign(state, change);
  syncParamsFromLayers();
}
