import type {
  FaceReshapePersonGroup,
  FaceReshapeProcessParams,
  FaceReshapeTarget,
} from '#shared/process-params';

type SliderKey = keyof FaceReshapeProcessParams;

// Faces can't be reshaped one by one or by group yet: no control calls these.

export async function setFaceReshapeTarget(_target: FaceReshapeTarget) {}

export async function ensureFaceGroupScopeReady(_group: FaceReshapePersonGroup) {}

export function pickFaceForReshape(_faceIndex: number) {}

export function tagFaceForReshapeGroup(_faceIndex: number, _group?: FaceReshapePersonGroup) {}

export function handleFaceReshapePick(_faceIndex: number) {}

export async function toggleFaceIdOverlay() {}

export function handleFaceIdPick(_faceIndex: number) {}

export function setFaceGroupTagForIndex(_faceIndex: number, _group: FaceReshapePersonGroup) {}

export function setFaceReshapeParam(_key: SliderKey, _value: number) {}

export async function resetFaceReshapeGroup(_keys: readonly SliderKey[]) {}

export function applyFaceShapePreset(_presetId: string) {}
