import type { BodyPoseGeom } from '#shared/body-pose';
import type { FaceBox } from '#shared/face-box';
import type { FaceGeom } from '#shared/face-geom';
import type { FindingKinds, FindingName } from '#shared/findings';
import type { PersistedFaceGeom } from '#shared/persisted-geom';
import { isPreviewSessionMatch, type PortraitGeometryBinding } from '#shared/portrait-geometry-protocol';
import { ensureFindings } from './mattes';
import { getPreviewSessionId, sessionFor } from './state';

// What the page found in the photo.

export function setSkinAlpha(data: Float32Array, width: number, height: number, previewSessionId?: string) {
  const { findings } = sessionFor(previewSessionId);
  checkPlane(data, width, height);
  // An empty grid says that there is nobody in the picture.
  findings.tell({ skinByColour: data.length > 0 ? { data, width, height } : null });
}

export function setFaceGeoms(geoms: (FaceGeom | PersistedFaceGeom)[], binding?: PortraitGeometryBinding) {
  const { findings } = sessionFor(binding?.previewSessionId);
  const faces = geoms.map((face) => ({ ...face, landmarks: Float32Array.from(face.landmarks) }));
  for (const { centerX, chinY, width, landmarks } of faces) checkNumbers([centerX, chinY, width], landmarks);
  findings.tell({ faces: faces.length > 0 ? faces : undefined });
}

export function setBodyPose(pose: BodyPoseGeom | null, previewSessionId?: string) {
  const { findings } = sessionFor(previewSessionId);
  if (pose) {
    const { keypoints, shoulderY, hipY, kneeY, ankleY, maskData, maskWidth, maskHeight } = pose;
    checkNumbers(keypoints, [shoulderY, hipY, kneeY, ankleY]);
    checkPlane(maskData, maskWidth, maskHeight);
  }
  findings.tell({ pose: pose ?? undefined });
}

function checkPlane(data: ArrayLike<number>, width: number, height: number) {
  if (data.length !== width * height) throw new Error(`${data.length} values for ${width} x ${height}`);
  checkNumbers(data);
}

function checkNumbers(...lists: ArrayLike<number>[]) {
  if (!lists.every((list) => Array.prototype.every.call(list, Number.isFinite)))
    throw new Error('a value is not a finite number');
}

// What the page asks about the people in it.

export const detectFaceBoxes = async (previewSessionId?: string) =>
  (await look(previewSessionId, 'faceBoxes')) ?? [];

export async function findPaintedFaces(previewSessionId?: string): Promise<readonly FaceBox[]> {
  const boxes = await detectFaceBoxes(previewSessionId);
  return (boxes.length > 1 && (await look(previewSessionId, 'paintedFaces'))) || [];
}

export const classifyFaceGroups = async (previewSessionId?: string) =>
  (await look(previewSessionId, 'faceGroups')) ?? {};

export async function findSkin(previewSessionId?: string): Promise<boolean | null> {
  const skin = await look(previewSessionId, 'skin');
  // The photographer has opened the skin tools: the first of them is to answer at once.
  if (skin) void look(previewSessionId, 'skinRetouch');
  return skin === undefined ? null : skin !== null;
}

/** Undefined for a photo that is no longer open, too. */
async function look<Name extends FindingName>(
  previewSessionId: string | undefined,
  name: Name,
): Promise<FindingKinds[Name] | null | undefined> {
  if (!isPreviewSessionMatch(previewSessionId, getPreviewSessionId())) return undefined;
  const session = sessionFor(previewSessionId);
  await ensureFindings(session, name);
  return session.findings.known[name];
}
