import type { FaceReshapePersonGroup, FaceReshapeScopeParams } from '#shared/process-params';
import { state } from './state';

// Faces have no groups yet.

export async function ensureAutoFaceGroupTags() {}

export function ensurePerFaceReshapeSeed(
  _faceIndex: number,
): NonNullable<FaceReshapeScopeParams['perFaceReshape']> {
  return state.params?.perFaceReshape ?? {};
}

export function ensurePerGroupReshapeSeed(
  _group: FaceReshapePersonGroup,
): NonNullable<FaceReshapeScopeParams['perGroupReshape']> {
  return state.params?.perGroupReshape ?? {};
}
