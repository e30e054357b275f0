import { displayedFrame, pictureToFrame } from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import type { Size } from '#shared/rect';

export interface FrameView {
  /** The decoded preview before turn and crop; a drag frame is smaller and still fills the same place. */
  picture: Size;
  /** The crop only when it is to be cut. */
  geometry: EditGeometry;
  /** How far the edit's lens correction has bent the frame, -1..1. */
  lens?: number;
}

/** Puts an image of the whole picture, whatever its size, where the frame on screen shows it. */
export function placeOnFrame({ picture, geometry }: FrameView, image: Size, shown: Size): string {
  const { a, b, c, d, e, f } = pictureToFrame(displayedFrame(picture, geometry), image, shown);
  return `matrix(${[a, b, c, d, e, f].join()})`;
}
