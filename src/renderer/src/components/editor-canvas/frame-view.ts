import { compose, scaling, translation } from '#shared/affine-map';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import type { Rect, Size } from '#shared/rect';

export interface FrameView {
  /**
   * The photo's own size before turn and crop: in whole pixels of a preview, a crop would lie beside that of the sharp
   * piece and of the file. Whatever its size, a frame fills the same place.
   */
  picture: Size;
  /** The crop only when it is to be cut. */
  geometry: EditGeometry;
  /** How far the edit's lens correction has bent the frame, -1..1. */
  lens?: number;
}

/**
 * Puts an image of the picture, whatever its size, where the frame on screen shows it. It may be one of a part, which is
 * told in fractions of the picture.
 */
export function placeOnFrame(
  { picture, geometry }: FrameView,
  image: Size,
  shown: Size,
  part: Rect = { x: 0, y: 0, ...UNIT },
): string {
  const toFrame = pictureToFrame(displayedFrame(picture, geometry), UNIT, shown);
  const { a, b, c, d, e, f } = compose(scaling(image, part), translation(part.x, part.y), toFrame);
  return `matrix(${[a, b, c, d, e, f].join()})`;
}
