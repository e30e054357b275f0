import { faceLandmarkBounds, type FaceGeom } from '#shared/face-geom';
import type { Rect } from '#shared/rect';
import { clampUnit } from '../../lib/compare-viewport';
import { pictureRectOnFrame } from './canvas-coordinates';
import type { FrameView } from './frame-view';

/** The faces that the frame shows, with their boxes in fractions of it: of what is cropped away, nothing is marked. */
export function shownFaces(view: FrameView, faces: readonly FaceGeom[]) {
  return faces.flatMap((face, index) => {
    const { x0, y0, x1, y1 } = faceLandmarkBounds(face);
    const box = pictureRectOnFrame(view, { x: x0, y: y0, width: x1 - x0, height: y1 - y0 });
    const [left, top] = [clampUnit(box.x), clampUnit(box.y)];
    const [width, height] = [clampUnit(box.x + box.width) - left, clampUnit(box.y + box.height) - top];
    const seen: Rect = { x: left, y: top, width, height };
    return width > 0 && height > 0 ? [{ face, index, box: seen }] : [];
  });
}
