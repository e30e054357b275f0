import { clamp } from '#shared/clamp';
import type { CropRect } from '#shared/editor-types';
import type { NormRect } from '#shared/face-geom';
import type { Size } from '#shared/rect';

/** All in heights of a face. So much the model sees well at once: */
const VIEW = 9;
const OVERLAP = VIEW / 2;
/** Around the faces, where their people stand or sit. */
const ROOM = { above: 1, beside: 1.5, below: 6 };

const MAX_VIEWS = 10;
/** Of the frame's longer edge: a larger view shows little more than the frame itself. */
const WORTH_A_CLOSER_LOOK = 0.85;

/** Squares that show everybody in a group, or somebody far away, large enough; none where the whole frame does. */
export function viewsOfGroup(faces: readonly NormRect[], { width, height }: Size): CropRect[] {
  // Who stands in front must not come in pieces.
  let face = Math.max(0, ...faces.map(({ top, bottom }) => (bottom - top) * height));
  if (face === 0) return [];
  const span = (from: number[], to: number[], before: number, after: number, edge: number) => ({
    from: Math.max(0, Math.min(...from) * edge - before * face),
    to: Math.min(edge, Math.max(...to) * edge + after * face),
    edge,
  });
  for (; VIEW * face <= WORTH_A_CLOSER_LOOK * Math.max(width, height); face *= 1.2) {
    const { above, beside, below } = ROOM;
    const [left, right] = [faces.map((box) => box.left), faces.map((box) => box.right)];
    const columns = places(span(left, right, beside, beside, width), face);
    const [top, bottom] = [faces.map((box) => box.top), faces.map((box) => box.bottom)];
    const rows = places(span(top, bottom, above, below, height), face);
    if (columns.length * rows.length > MAX_VIEWS) continue;
    const size = {
      width: Math.min(1, (VIEW * face) / width),
      height: Math.min(1, (VIEW * face) / height),
    };
    return rows.flatMap((y) => columns.map((x) => ({ x: x / width, y: y / height, ...size })));
  }
  return [];
}

/** So much shows little but a head. */
const HEAD_VIEW = 4;

export function viewOfHead({ left, right, top, bottom }: NormRect, { width, height }: Size): CropRect {
  const size = HEAD_VIEW * (bottom - top) * height;
  const [across, down] = [Math.min(1, size / width), Math.min(1, size / height)];
  return {
    x: clamp((left + right - across) / 2, 0, 1 - across),
    y: clamp((top + bottom - down) / 2, 0, 1 - down),
    width: across,
    height: down,
  };
}

export const withinView = ({ left, right, top, bottom }: NormRect, view: CropRect): NormRect => ({
  left: (left - view.x) / view.width,
  right: (right - view.x) / view.width,
  top: (top - view.y) / view.height,
  bottom: (bottom - view.y) / view.height,
});

/** Where the views begin that cover a span of an edge. */
function places({ from, to, edge }: { from: number; to: number; edge: number }, face: number): number[] {
  const length = Math.min(VIEW * face, edge);
  const first = Math.min(from, edge - length);
  const last = Math.max(first, to - length);
  const steps = Math.ceil((last - first) / (OVERLAP * face));
  return Array.from({ length: steps + 1 }, (_, step) => first + ((last - first) * step) / (steps || 1));
}
