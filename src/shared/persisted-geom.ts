import type { BodyPoseGeom } from './body-pose';
import type { FaceGeom } from './face-geom';

/** A face as the edit file holds it. */
export interface PersistedFaceGeom extends Omit<FaceGeom, 'landmarks'> {
  landmarks: number[];
}

/** A body pose as the edit file holds it. */
export interface PersistedBodyPose extends Omit<BodyPoseGeom, 'keypoints' | 'maskData'> {
  keypoints: number[];
  maskData: number[];
}
