import type { FaceGeom } from '#shared/face-geom';
import { nameFoundFaces, placesOf, renumbered, withFaceNumbers } from '#shared/faces-by-place';
import {
  extractFaceGroupTags,
  extractFaceReshapeParams,
  extractPerFaceReshape,
  extractPerGroupReshape,
  isFaceReshapePersonGroup,
  mergeFaceGroupTags,
  resolveReshapeParamsForFace,
  type FaceReshapePersonGroup,
  type FaceReshapeProcessParams,
  type ProcessParams,
} from '#shared/process-params';
import { failureText } from '../../lib/failure-text';
import type { NumberedFaces } from '../../lib/known-faces';
import { counters, sameNavigation } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import { syncPortraitCachesToMain } from './portrait-session';
import { renderOnceMore } from './render';
import { state } from './state';

// A face or a group that gets sliders of its own begins with what it showed.

export function ensurePerFaceReshapeSeed(faceIndex: number): Record<string, FaceReshapeProcessParams> {
  const params = state.params ?? {};
  return { ...extractPerFaceReshape(params), [faceIndex]: resolveReshapeParamsForFace(params, faceIndex) };
}

export function ensurePerGroupReshapeSeed(
  group: FaceReshapePersonGroup,
): Partial<Record<FaceReshapePersonGroup, FaceReshapeProcessParams>> {
  const params = state.params ?? {};
  return { [group]: extractFaceReshapeParams(params), ...extractPerGroupReshape(params) };
}

type Tags = Record<string, FaceReshapePersonGroup>;

/** Finds out whose face is whose, where nobody has told. */
export async function ensureAutoFaceGroupTags() {
  const { faceGeoms, params } = state;
  if (!faceGeoms?.length || !params || !api.editor.classifyFaceGroups || !counters.previewSessionId) return;
  const tags = extractFaceGroupTags(params);
  if (faceGeoms.every((_, index) => tags?.[index])) return tell('ready');

  const current = sameNavigation();
  tell('running');
  try {
    let found = await classify();
    if (!current()) return;
    if (isEmpty(found)) {
      // The session may not know the faces yet.
      await syncPortraitCachesToMain();
      if (!current()) return;
      found = await classify();
      if (!current()) return;
    }
    if (isEmpty(found)) return tell('error', '自动识别未返回结果');
    adopt(found);
    tell('ready');
    flushCurrentPhotoEdits();
    if (groupsDecide(state.params!)) await renderOnceMore();
  } catch (failure) {
    if (!current()) return;
    console.warn('[editor] telling faces apart failed:', failure);
    tell('error', failureText(failure, '未知错误'));
  }
}

const isEmpty = (tags: Tags) => Object.keys(tags).length === 0;

async function classify(): Promise<Tags> {
  try {
    return (await api.editor.classifyFaceGroups!(counters.previewSessionId ?? undefined)) ?? {};
  } catch (failure) {
    if (/no active preview session|faceGeoms/i.test(String(failure))) return {};
    throw failure;
  }
}

function adopt(found: Tags) {
  const tags = extractFaceGroupTags(state.params!);
  const untold = Object.entries(found).filter(([face]) => !tags?.[face]);
  state.foundFaceGroups = { ...state.foundFaceGroups, ...Object.fromEntries(untold) };
  learn((params) => ({
    ...params,
    faceGroupTags: mergeFaceGroupTags(params.faceGroupTags, found),
  }));
}

/** What another photo's edit has brought for single faces goes to those that stand in their places. */
export function nameAwaitedFaces(found: readonly FaceGeom[]) {
  const { awaitedFaces } = state;
  if (!awaitedFaces || found.length === 0) return;
  state.awaitedFaces = undefined;
  learn((params) => nameFoundFaces(params, awaitedFaces, placesOf(found)));
}

/** It is no change of the user's: to step back must not forget it, and the steps stay the same ones. */
function learn(change: (params: ProcessParams) => ProcessParams) {
  const { undoStack, redoStack, pendingUndoBase } = state;
  for (const step of [...undoStack, ...redoStack, ...(pendingUndoBase ? [pendingUndoBase] : [])]) {
    step.params = change(step.params);
  }
  state.params = change(state.params!);
}

/** Whether the user has done something to this face alone. Nobody has told a doubtful one's group before edits knew. */
export function isFaceHeld(index: number): boolean {
  const params = state.params!;
  const group = extractFaceGroupTags(params)?.[index];
  const found = state.foundFaceGroups;
  if (group && found && found[index] !== group) return true;
  const own = extractPerFaceReshape(params)?.[index];
  const shared = resolveReshapeParamsForFace({ ...params, perFaceReshape: null }, index);
  return !!own && JSON.stringify(own) !== JSON.stringify(shared);
}

/** After another look: what hangs on a face's number goes along with it, and what was read in a wrong face is forgotten. */
export function renumberFaces({ gone, misread }: Pick<NumberedFaces, 'gone' | 'misread'>) {
  if (gone.length + misread.length === 0) return;
  const found = state.foundFaceGroups;
  const numbers = state.faceGeoms!.map((_, before) =>
    gone.includes(before) ? null : before - gone.filter((other) => other < before).length,
  );
  const readRight = numbers.map((number, before) => (misread.includes(before) ? null : number));
  const toldOf = (tags: Tags | null | undefined) =>
    tags && found
      ? Object.fromEntries(Object.entries(tags).filter(([face, group]) => found[face] !== group))
      : {};
  learn((params) => ({
    ...withFaceNumbers(params, numbers),
    faceGroupTags: {
      ...renumbered(toldOf(params.faceGroupTags), numbers),
      ...renumbered(params.faceGroupTags, readRight),
    },
  }));
  state.foundFaceGroups = renumbered(found, readRight);
  state.faceIdSelectedIndex = null;
}

/** Whether a group says which faces are reshaped, or how. */
const groupsDecide = (params: ProcessParams) =>
  isFaceReshapePersonGroup(params.reshapeTarget) || extractPerGroupReshape(params) !== null;

/** Whose face is whose is found out while the photo is on show: mostly that changes nothing in the picture. */
export const looksAlike = (before: ProcessParams | null, now: ProcessParams | null): boolean =>
  before === now ||
  (!!before &&
    !!now &&
    !groupsDecide(now) &&
    (Object.keys(now) as (keyof ProcessParams)[]).every(
      (key) => key === 'faceGroupTags' || before[key] === now[key],
    ));

function tell(status: typeof state.faceGroupTagStatus, error: string | null = null) {
  state.faceGroupTagStatus = status;
  state.faceGroupTagError = error;
}
