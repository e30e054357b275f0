export type PhotoSwitchPhase = 'switching' | 'restoring';

export interface PhotoSwitchHintInput {
  phase: PhotoSwitchPhase | null;
  photoName: string | null;
  skyRendering: boolean;
  /** The frame on show is older than the edit. */
  sliderStale: boolean;
}
