import type { NormRect } from './face-geom';

/**
 * By how much a tool changes the light of a photo, at its full strength. It is found once, in the unedited photo, and
 * every frame is multiplied by it: what a frame looks like by then, and how large it is, makes no difference.
 */
export interface LightCorrection {
  /** For red, green and blue of each cell, or one for all three; row by row. */
  data: Int8Array;
  /** The stops that 127 stands for. */
  range: number;
  width: number;
  height: number;
  /** The part of the photo that the cells cover. Beyond it nothing changes. */
  area: NormRect;
  /** What it turns into from half its strength on, unless it goes on as it begins. */
  full?: LightCorrection;
}
