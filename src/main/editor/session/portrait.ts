import type { BodyPoseGeom } from '#shared/body-pose';
import type { FaceGeom } from '#shared/face-geom';
import type { PersistedFaceGeom } from '#shared/persisted-geom';
import type { PortraitGeometryBinding } from '#shared/portrait-geometry-protocol';
import { patchCachedPortrait } from '../matte-cache';
import { sessionFor } from './state';

// What the page found in the photo is kept beside the session too, for when the photo is opened again.

export function setSkinAlpha(data: Float32Array, width: number, height: number, previewSessionId?: string) {
  const session = sessionFor(previewSessionId);
  session.skinAlpha = { data, width, height };
  patchCachedPortrait(session.matteKey, { skinAlpha: session.skinAlpha });
}

export function setFaceGeoms(faces: (FaceGeom | PersistedFaceGeom)[], binding?: PortraitGeometryBinding) {
  const session = sessionFor(binding?.previewSessionId);
  session.faceGeoms = faces.map((face) => ({ ...face, landmarks: Float32Array.from(face.landmarks) }));
  patchCachedPortrait(session.matteKey, { faceGeoms: session.faceGeoms });
}

export function setBodyPose(pose: BodyPoseGeom | null, previewSessionId?: string) {
  const session = sessionFor(previewSessionId);
  session.bodyPose = pose;
  patchCachedPortrait(session.matteKey, { bodyPose: pose });
}
