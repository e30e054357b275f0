import type { GradeSnapshot } from '#shared/layered-color-grade';
import { clearAutoColorBase, rebuildAutoColorBase } from './ai-color';
import { counters, sameNavigation } from './counters';
import { completeParams } from './default-params';
import { flushCurrentPhotoEdits } from './edit-cache';
import { liveParams } from './live-edit';
import { syncParamsFromLayers } from './params';
import { clearPreviewScheduleTimers, renderEdit } from './render-schedule';
import { state } from './state';

const MAX_UNDO_STEPS = 50;

/** A step costs nothing: it refers to the live records, which are replaced and never changed. */
export function captureLiveGrade(): GradeSnapshot | null {
  const params = liveParams();
  const { manualDelta, aiAesthetic, autoColorApplied } = state;
  return params && { params, manualDelta, aiAesthetic, autoColorApplied };
}

const pushed = (stack: readonly GradeSnapshot[], step: GradeSnapshot) =>
  [...stack, step].slice(-MAX_UNDO_STEPS);

/** Before each change of a continuous edit; its first one counts. */
export function captureUndoBase() {
  state.pendingUndoBase ??= captureLiveGrade();
}

/** The continuous edit has come to rest. */
export function commitPendingUndo() {
  const base = state.pendingUndoBase;
  if (!base) return;
  state.pendingUndoBase = null;
  state.undoStack = pushed(state.undoStack, base);
  state.redoStack = [];
}

/** Before a change that is a step by itself. A continuous edit under way ends here, as a step of its own. */
export function commitImmediateUndo({ withGeometry = false } = {}) {
  commitPendingUndo();
  const step = captureLiveGrade();
  if (!step) return;
  clearPreviewScheduleTimers();
  state.undoStack = pushed(state.undoStack, { ...step, ...(withGeometry && { display: liveDisplay() }) });
  state.redoStack = [];
}

export async function undo() {
  // A change that has not come to rest is what is taken back.
  commitPendingUndo();
  const now = captureLiveGrade();
  const step = state.undoStack.at(-1) ?? withoutAutoColor(now);
  if (!now || !step) return;
  clearPreviewScheduleTimers();
  state.undoStack = state.undoStack.slice(0, -1);
  state.redoStack = pushed(state.redoStack, { ...now, ...displayToKeep(step) });
  await showStep(step);
}

export async function redo() {
  // A change under way is newer than what was taken back, and ends it.
  commitPendingUndo();
  const now = captureLiveGrade();
  const step = state.redoStack.at(-1);
  if (!now || !step) return;
  state.redoStack = state.redoStack.slice(0, -1);
  state.undoStack = pushed(state.undoStack, { ...now, ...displayToKeep(step) });
  await showStep(step);
}

/** Photos with AI colour may come without steps, such as from another machine: it can be taken back all the same. */
function withoutAutoColor(now: GradeSnapshot | null): GradeSnapshot | null {
  return now?.autoColorApplied ? { ...now, aiAesthetic: null, autoColorApplied: false } : null;
}

const liveDisplay = () => ({ geometry: state.geometry, cropCommitted: state.cropCommitted });

const displayToKeep = ({ display }: GradeSnapshot) => display && { display: liveDisplay() };

async function showStep(step: GradeSnapshot) {
  const current = sameNavigation();
  await applyGradeSnapshot(step);
  if (current()) await renderEdit();
}

/** The state shows the step at once; the session's AI colour follows. */
export async function applyGradeSnapshot(step: GradeSnapshot) {
  const had = state.autoColorApplied;
  // A step of a photo that was given AI colour before it was ever open.
  const toBeRun = step.autoColorApplied && !step.aiAesthetic;
  state.manualDelta = step.manualDelta;
  state.aiAesthetic = step.aiAesthetic;
  state.autoColorApplied = step.autoColorApplied;
  counters.pendingAutoColorReplay = toBeRun;
  state.params = completeParams(step.params);
  if (step.display) Object.assign(state, step.display);
  syncParamsFromLayers();
  // The AI may take long.
  flushCurrentPhotoEdits();
  if (had && !step.autoColorApplied) await clearAutoColorBase();
  if (toBeRun || (!had && step.autoColorApplied)) await rebuildAutoColorBase({ recordUndo: false });
}

/** Takes the AI's colour away and leaves the manual work. */
export async function undoAutoColor() {
  if (!liveParams() || !state.autoColorApplied) return;
  const current = sameNavigation();
  commitImmediateUndo();
  state.autoColorApplied = false;
  state.aiAesthetic = null;
  syncParamsFromLayers();
  await clearAutoColorBase();
  if (current()) await renderEdit();
}
