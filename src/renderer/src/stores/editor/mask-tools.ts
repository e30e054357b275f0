import type { ManualMask, ManualMaskProviderId, SamPoint } from '#shared/local-adjustment';
import type { LocalMaskOverlay } from './state';

// Masks can't be painted yet: the canvas has no tool that calls these.

export function setLocalMaskOverlay(_overlay: LocalMaskOverlay) {}

export function clearLocalMaskOverlay() {}

export async function refreshSelectedLocalMaskOverlay() {}

export async function beginManualMaskTool(_tool: ManualMaskProviderId) {}

export function cancelManualMaskTool() {}

export async function patchSelectedManualMask(_mask: ManualMask) {}

/** For a gesture under way: without an undo step, a write or a render. */
export async function patchSelectedManualMaskLive(_mask: ManualMask) {}

export async function appendBrushPoint(_x: number, _y: number, _erase: boolean, _newStroke: boolean) {}

export async function finishBrushStroke() {}

export async function applyGradientDrag(_x0: number, _y0: number, _x1: number, _y1: number, _live: boolean) {}

export async function sampleRangeAt(_x: number, _y: number) {}

export function beginSamPick() {}

export function cancelSamPick() {}

export async function addSamDraftPoint(_x: number, _y: number, _label: SamPoint['label'] = 1) {}

export function undoSamDraftPoint() {}

export async function refreshSamDraftOverlay() {}

export async function confirmSamPick() {}
