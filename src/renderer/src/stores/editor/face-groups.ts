import type { FaceReshapePersonGroup, FaceReshapeScopeParams } from '#shared/process-params';

// Faces have no groups yet.

export async function ensureAutoFaceGroupTags() {}

export function ensurePerFaceReshapeSeed(
  _faceIndex: number,
): NonNullable<FaceReshapeScopeParams['perFaceReshape']> {
  return {};
}

export function ensurePerGroupReshapeSeed(
  _group: FaceReshapePersonGroup,
): NonNullable<FaceReshapeScopeParams['perGroupReshape']> {
  return {};
}
