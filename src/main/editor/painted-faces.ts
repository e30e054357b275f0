import type { FaceBox } from '#shared/face-box';
import type { NormRect } from '#shared/face-geom';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';

/** In a crowd, in the dark and cut by the picture's edge, real faces stay above 0.9. */
const LEAST = 0.8;
const GRID = [...Array(8).keys()].map((step) => (step + 0.5) / 8);

/**
 * Those that are no person's, such as in leaves or a faint painting. What looks like a person counts, since a poster
 * can't be told from somebody in a mirror or behind a window. Where no face is seen as a person's, all count.
 */
export function paintedFacesOf(boxes: readonly FaceBox[], person: MattePlane): readonly FaceBox[] {
  const painted = boxes.filter((box) => !isPersonsFace(box, person));
  return painted.length < boxes.length ? painted : [];
}

export const isPersonsFace = (face: NormRect, person: MattePlane) => surestQuarter(face, person) >= LEAST;

/** How surely a quarter of the box at least shows a person: in profile, much of it is what lies before the face. */
function surestQuarter({ left, top, right, bottom }: NormRect, person: MattePlane): number {
  const values = GRID.flatMap((x) =>
    GRID.map((y) => planeValueAt(person, left + x * (right - left), top + y * (bottom - top))),
  );
  return values.sort((a, b) => b - a)[values.length / 4];
}
