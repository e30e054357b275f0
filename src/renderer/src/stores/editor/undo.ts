import type { GradeSnapshot } from '#shared/layered-color-grade';

export function captureUndoBase() {}

export function commitPendingUndo() {}

export function commitImmediateUndo() {}

export async function applyGradeSnapshot(_step: GradeSnapshot) {}

export async function undo() {}

export async function redo() {}

export async function undoAutoColor() {}
