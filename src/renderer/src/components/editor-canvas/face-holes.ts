/*
 * Widens each face's landmark bounds within the picture and maps them onto the frame, one ellipse
 * per face in the order given.
 */
import { faceLandmarkBounds, type FaceGeom } from '#shared/face-geom';
import { clampUnit } from '../../lib/compare-viewport';
import { pictureRectOnFrame } from './canvas-coordinates';
import type { FrameView } from './frame-view';

/** The ellipses around the faces, hair and neck included, in fractions of the frame. */
export function faceHoles(view: FrameView, faces: readonly FaceGeom[]) {
  return faces.map((face) => {
    const { x0, y0, x1, y1 } = faceLandmarkBounds(face);
    // Bounds 0.2 wide and 0.3 high grow by 0.15 on either side and 0.27 above and below, to 0.5 by
    // 0.84 before clamping.
    const [aside, above] = [0.75 * (x1 - x0), 0.9 * (y1 - y0)];
    const [left, top] = [clampUnit(x0 - aside), clampUnit(y0 - above)];
    const [right, bottom] = [clampUnit(x1 + aside), clampUnit(y1 + above)];
    const hole = pictureRectOnFrame(view, { x: left, y: top, width: right - left, height: bottom - top });
    // The least radii keep even a tiny face from getting an empty ellipse.
    return {
      cx: hole.x + hole.width / 2,
      cy: hole.y + hole.height / 2,
      rx: Math.max(0.04, hole.width / 2),
      ry: Math.max(0.05, hole.height / 2),
    };
  });
}
