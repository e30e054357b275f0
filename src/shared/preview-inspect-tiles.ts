import type { Rect } from './rect';

/** Whole pixels, x and y being the top-left corner. */
export type PixelRect = Rect;

/** One cell of the grid over the displayed frame: the source after rotation, straightening and crop. */
export interface InspectTile {
  id: string;
  tx: number;
  ty: number;
  /** The pixels this tile answers for. */
  core: PixelRect;
  /** With the surroundings that the grade reads. */
  padded: PixelRect;
  tileSize: number;
  halo: number;
}
