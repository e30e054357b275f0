import type { BodyPoseGeom } from './body-pose';
import type { FaceGeom } from './face-geom';
import { isRecord } from './is-record';

/** A face as the edit file holds it. */
export interface PersistedFaceGeom extends Omit<FaceGeom, 'landmarks'> {
  landmarks: number[];
}

/** A body pose as the edit file holds it. */
export interface PersistedBodyPose extends Omit<BodyPoseGeom, 'keypoints' | 'maskData'> {
  keypoints: number[];
  maskData: number[];
}

/** Each move of a slider saves the same people again. */
function once<Found extends object, Stored>(write: (found: Found) => Stored): (found: Found) => Stored {
  const written = new WeakMap<Found, Stored>();
  return (found) => {
    const stored = written.get(found) ?? write(found);
    written.set(found, stored);
    return stored;
  };
}

export const serializeFaceGeoms = once((faces: readonly FaceGeom[]): PersistedFaceGeom[] =>
  faces.map(({ centerX, chinY, width, landmarks }) => ({
    centerX,
    chinY,
    width,
    landmarks: Array.from(landmarks),
  })),
);

/** Null: the photo has no faces on record and counts as not looked at. */
export function deserializeFaceGeoms(stored: unknown): FaceGeom[] | null {
  if (!Array.isArray(stored) || stored.length === 0 || !stored.every(isRecord)) return null;
  return (stored as unknown as PersistedFaceGeom[]).map(({ centerX, chinY, width, landmarks }) => ({
    centerX,
    chinY,
    width,
    landmarks: Float32Array.from(landmarks ?? []),
  }));
}

export const serializeBodyPose = once((pose: BodyPoseGeom): PersistedBodyPose => {
  const { shoulderY, hipY, kneeY, ankleY, maskWidth, maskHeight } = pose;
  return {
    keypoints: Array.from(pose.keypoints),
    shoulderY,
    hipY,
    kneeY,
    ankleY,
    // All digits of a 32-bit float would make a megabyte of each edit file.
    maskData: Array.from(pose.maskData, (confidence) => Math.round(confidence * 100) / 100),
    maskWidth,
    maskHeight,
  };
});

export function deserializeBodyPose(stored: unknown): BodyPoseGeom | null {
  if (!isRecord(stored) || !Array.isArray(stored.keypoints) || !Array.isArray(stored.maskData)) return null;
  const { keypoints, maskData, shoulderY, hipY, kneeY, ankleY, maskWidth, maskHeight } =
    stored as unknown as PersistedBodyPose;
  return {
    keypoints: Float32Array.from(keypoints),
    shoulderY,
    hipY,
    kneeY,
    ankleY,
    maskData: Float32Array.from(maskData),
    maskWidth,
    maskHeight,
  };
}
