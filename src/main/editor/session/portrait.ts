import type { BodyPoseGeom } from '#shared/body-pose';
import type { FaceGeom } from '#shared/face-geom';
import type { PersistedFaceGeom } from '#shared/persisted-geom';
import type { PortraitGeometryBinding } from '#shared/portrait-geometry-protocol';
import { sessionFor } from './state';

// What the page found in the photo.

export function setSkinAlpha(data: Float32Array, width: number, height: number, previewSessionId?: string) {
  // An empty grid says that there is nobody in the picture.
  sessionFor(previewSessionId).findings.tell({ skin: data.length > 0 ? { data, width, height } : null });
}

export function setFaceGeoms(geoms: (FaceGeom | PersistedFaceGeom)[], binding?: PortraitGeometryBinding) {
  const faces = geoms.map((face) => ({ ...face, landmarks: Float32Array.from(face.landmarks) }));
  sessionFor(binding?.previewSessionId).findings.tell({ faces: faces.length > 0 ? faces : undefined });
}

export function setBodyPose(pose: BodyPoseGeom | null, previewSessionId?: string) {
  sessionFor(previewSessionId).findings.tell({ pose: pose ?? undefined });
}
