import { largestFaceIndex } from '#shared/face-geom';
import { isFaceShapePresetId, resolveFaceShapePresetValues } from '#shared/face-shape-presets';
import {
  clearFaceReshapeKeysAcrossScopes,
  extractFaceGroupTags,
  extractFaceReshapeParams,
  extractPerFaceReshape,
  extractPerGroupReshape,
  faceIndicesForGroup,
  isFaceReshapePersonGroup,
  resolveReshapeParamsForFace,
  type FaceReshapeKey,
  type FaceReshapePersonGroup,
  type FaceReshapeProcessParams,
  type FaceReshapeTarget,
  type ProcessParams,
} from '#shared/process-params';
import { GROUP_WORDS } from '../../lib/person-groups';
import { changeEditAsStep, changeParamsWhileMoving } from './change-edit';
import { sameNavigation } from './counters';
import { ensureAutoFaceGroupTags, ensurePerFaceReshapeSeed, ensurePerGroupReshapeSeed } from './face-groups';
import { liveParams } from './live-edit';
import { ensureFaceGeoms } from './portrait';
import { state } from './state';
import { scheduleClearSyncStatus } from './status-line';

const isFace = (index: number) => index >= 0 && index < (state.faceGeoms?.length ?? 0);
const isGroupEmpty = (group: FaceReshapePersonGroup) =>
  faceIndicesForGroup(state.params!, group, state.faceGeoms?.length ?? 0).length === 0;

/** Whom the sliders act on. */
export async function setFaceReshapeTarget(target: FaceReshapeTarget) {
  const params = liveParams();
  if (!params) return;
  if (target === 'all') {
    changeParamsWhileMoving({ reshapeTarget: 'all', reshapeFaceIndex: null });
  } else if (isFaceReshapePersonGroup(target)) {
    const perGroupReshape = ensurePerGroupReshapeSeed(target);
    changeParamsWhileMoving({ reshapeTarget: target, reshapeFaceIndex: null, perGroupReshape });
    await ensureFaceGroupScopeReady(target);
  } else {
    const faces = state.faceGeoms ?? [];
    const face = faces.length > 0 ? (params.reshapeFaceIndex ?? largestFaceIndex(faces)) : null;
    if (face === null) changeParamsWhileMoving({ reshapeTarget: 'face', reshapeFaceIndex: null });
    else chooseFace(face);
    await ensureFaceGeoms();
  }
}

const chooseFace = (index: number) =>
  changeParamsWhileMoving({
    reshapeTarget: 'face',
    reshapeFaceIndex: index,
    perFaceReshape: ensurePerFaceReshapeSeed(index),
  });

/** Sliders for a group that has nobody in it would seem broken. */
export async function ensureFaceGroupScopeReady(group: FaceReshapePersonGroup) {
  const current = sameNavigation();
  const look = async (force: boolean) => {
    await ensureFaceGeoms({ force });
    if (current()) await ensureAutoFaceGroupTags();
    return current() && state.params !== null;
  };
  if (!(await look(false))) return;
  if (isGroupEmpty(group) && (state.faceGeoms?.length ?? 0) <= 1 && !(await look(true))) return;
  if (!isGroupEmpty(group)) return;
  hint(`未识别到「${GROUP_WORDS[group]}」脸 — 请点画面人脸框改标后再调美型（否则对比无变化）`, 6000);
}

function hint(message: string, shownMs: number) {
  state.faceIdOverlayOpen = true;
  state.syncStatusMessage = message;
  scheduleClearSyncStatus(shownMs);
}

export function pickFaceForReshape(faceIndex: number) {
  if (isFace(faceIndex)) chooseFace(faceIndex);
}

export function tagFaceForReshapeGroup(faceIndex: number, group?: FaceReshapePersonGroup) {
  const target = group ?? state.params?.reshapeTarget;
  if (isFaceReshapePersonGroup(target)) tag(faceIndex, target, { reshapeTarget: target });
}

function tag(faceIndex: number, group: FaceReshapePersonGroup, scope = {}) {
  if (!isFace(faceIndex)) return;
  changeParamsWhileMoving({
    faceGroupTags: { ...state.params?.faceGroupTags, [faceIndex]: group },
    perGroupReshape: ensurePerGroupReshapeSeed(group),
    ...scope,
  });
}

export function handleFaceReshapePick(faceIndex: number) {
  if (isFaceReshapePersonGroup(state.params?.reshapeTarget)) tagFaceForReshapeGroup(faceIndex);
  else pickFaceForReshape(faceIndex);
}

/** The boxes around the faces, which one can press. */
export async function toggleFaceIdOverlay() {
  state.faceIdSelectedIndex = null;
  state.faceIdOverlayOpen = !state.faceIdOverlayOpen;
  if (!state.faceIdOverlayOpen) return;
  const current = sameNavigation();
  await ensureFaceGeoms({ force: true });
  if (current()) await ensureAutoFaceGroupTags();
}

export function closeFaceIdOverlay() {
  state.faceIdOverlayOpen = false;
  state.faceIdSelectedIndex = null;
}

export function handleFaceIdPick(faceIndex: number) {
  if (!state.faceIdOverlayOpen || !isFace(faceIndex)) return;
  state.faceIdSelectedIndex = faceIndex;
  const target = state.params?.reshapeTarget ?? 'all';
  if (target !== 'all') handleFaceReshapePick(faceIndex);
}

export function setFaceGroupTagForIndex(faceIndex: number, group: FaceReshapePersonGroup) {
  if (!isFace(faceIndex)) return;
  tag(faceIndex, group);
  state.faceIdSelectedIndex = faceIndex;
}

export function setFaceReshapeParam(key: FaceReshapeKey, value: number) {
  if (!liveParams()) return;
  changeSliders({ [key]: value });
  const target = state.params!.reshapeTarget;
  if (isFaceReshapePersonGroup(target) && isGroupEmpty(target))
    hint(`「${GROUP_WORDS[target]}」组暂无脸 — 点人脸框改标后美型才会生效`, 5000);
}

type Sliders = FaceReshapeProcessParams;

/**
 * Those of the scope that is chosen. Whoever has sliders of their own follows a move for all or for their group, or it
 * would do nothing to them: only what was moved for them alone stays.
 */
function changeSliders(sliders: Partial<Sliders>) {
  const params = state.params!;
  const { reshapeTarget: target, reshapeFaceIndex: face } = params;
  if (target === 'face' && face != null) {
    const seeded = ensurePerFaceReshapeSeed(face);
    changeParamsWhileMoving({ perFaceReshape: { ...seeded, [face]: { ...seeded[face], ...sliders } } });
    return;
  }
  // As it was before the drag, on whose way the slider passes by other values.
  const before = state.pendingUndoBase?.params ?? params;
  const group = isFaceReshapePersonGroup(target) ? target : null;
  const shared = group ? slidersOfGroup(before, group) : extractFaceReshapeParams(before);
  const follow = (own: Sliders, ownBefore: Sliders): Sliders => {
    const moved = Object.entries(sliders) as [FaceReshapeKey, number][];
    return { ...own, ...Object.fromEntries(moved.filter(([key]) => ownBefore[key] === shared[key])) };
  };

  const tags = extractFaceGroupTags(params);
  const perFaceReshape = mapped(extractPerFaceReshape(params), (own, index) =>
    group && tags?.[index] !== group ? own : follow(own, resolveReshapeParamsForFace(before, Number(index))),
  );
  if (group) {
    const seeded = ensurePerGroupReshapeSeed(group);
    const perGroupReshape = { ...seeded, [group]: { ...seeded[group]!, ...sliders } };
    changeParamsWhileMoving({ perFaceReshape, perGroupReshape });
  } else {
    const perGroupReshape = mapped(extractPerGroupReshape(params), (own, name) =>
      follow(own, slidersOfGroup(before, name as FaceReshapePersonGroup)),
    );
    changeParamsWhileMoving({ ...sliders, perFaceReshape, perGroupReshape });
  }
}

const slidersOfGroup = (params: ProcessParams, group: FaceReshapePersonGroup): Sliders =>
  extractPerGroupReshape(params)?.[group] ?? extractFaceReshapeParams(params);

const mapped = (
  own: Partial<Record<string, Sliders>> | null,
  change: (sliders: Sliders, whom: string) => Sliders,
) => own && Object.fromEntries(Object.entries(own).map(([whom, sliders]) => [whom, change(sliders!, whom)]));

/** In every scope, so that no face keeps a warp that the panel doesn't show. */
export async function resetFaceReshapeGroup(keys: readonly FaceReshapeKey[]) {
  const params = liveParams();
  if (params) await changeEditAsStep({ params: clearFaceReshapeKeysAcrossScopes(params, keys) });
}

export function applyFaceShapePreset(presetId: string) {
  if (liveParams() && isFaceShapePresetId(presetId)) changeSliders(resolveFaceShapePresetValues(presetId));
}
