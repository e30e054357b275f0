/** The pose of the photo's one person, normalised to the unedited preview. */
export interface BodyPoseGeom {
  /** 33 triples (x, y, visibility 0..1). */
  keypoints: Float32Array;
  /** Mean y of the two joints over those seen well enough, -1 when neither is. The next three are made alike. */
  shoulderY: number;
  hipY: number;
  kneeY: number;
  ankleY: number;
  /** Person confidence 0..1, row by row. */
  maskData: Float32Array;
  maskWidth: number;
  maskHeight: number;
}
