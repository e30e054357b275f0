import { clamp } from '#shared/clamp';
import { displayedFrame, pictureToFrame, UNIT } from '#shared/displayed-frame';
import { invert, mapPoint } from '#shared/affine-map';
import type { Rect, Size } from '#shared/rect';
import { frameToPicture, pictureToShown } from './canvas-coordinates';
import type { FrameView } from './frame-view';

/** The photo's frame comes bent by the lens correction; what lies on the photo must follow it. */
export interface BentMask {
  /** For each cell, the one that shows in its place. */
  cellAt: Int32Array;
  /** Where a change of some cells may show. */
  shownPart(changed: Rect): Rect;
}

const FIELD = 16;

export function bendMask(view: FrameView, { width, height }: Size): BentMask {
  const toFrame = pictureToFrame(displayedFrame(view.picture, view.geometry), UNIT, UNIT);
  const [toPicture, fromPicture] = [frameToPicture(view, UNIT), pictureToShown(view, UNIT)];
  // The bend is smooth: between the corners of small fields it goes over evenly.
  const columns = Math.ceil(width / FIELD) + 1;
  const corners = Array.from({ length: columns * (Math.ceil(height / FIELD) + 1) }, (_, index) => {
    const x = FIELD * (index % columns);
    const y = FIELD * Math.floor(index / columns);
    const from = toPicture(mapPoint(toFrame, { x: x / width, y: y / height }));
    return { x: from.x * width, y: from.y * height };
  });
  const cellAt = new Int32Array(width * height);
  for (let row = 0, at = 0; row < height; row++) {
    const down = ((row + 0.5) % FIELD) / FIELD;
    for (let left = 0; left < width; left += FIELD) {
      const corner = Math.floor(row / FIELD) * columns + left / FIELD;
      const [a, b, c, d] = [corner, corner + 1, corner + columns, corner + columns + 1].map(
        (i) => corners[i],
      );
      const [startX, startY] = [a.x + (c.x - a.x) * down, a.y + (c.y - a.y) * down];
      const stepX = (b.x + (d.x - b.x) * down - startX) / FIELD;
      const stepY = (b.y + (d.y - b.y) * down - startY) / FIELD;
      for (let i = 0.5; i < FIELD && left + i < width; i++, at++) {
        const from = clamp(Math.floor(startX + i * stepX), 0, width - 1);
        cellAt[at] = clamp(Math.floor(startY + i * stepY), 0, height - 1) * width + from;
      }
    }
  }
  const back = invert(toFrame);
  return {
    cellAt,
    shownPart(changed) {
      const sides = [0, 0.5, 1];
      const places = sides.flatMap((u) =>
        sides.map((v) => {
          const x = (changed.x + u * changed.width) / width;
          const y = (changed.y + v * changed.height) / height;
          return mapPoint(back, fromPicture({ x, y }));
        }),
      );
      // Between these places the edges are bent by less than that.
      const room = 4;
      const [columns, rows] = [places.map(({ x }) => x * width), places.map(({ y }) => y * height)];
      const left = clamp(Math.floor(Math.min(...columns)) - room, 0, width);
      const top = clamp(Math.floor(Math.min(...rows)) - room, 0, height);
      return {
        x: left,
        y: top,
        width: clamp(Math.ceil(Math.max(...columns)) + room, left, width) - left,
        height: clamp(Math.ceil(Math.max(...rows)) + room, top, height) - top,
      };
    },
  };
}
