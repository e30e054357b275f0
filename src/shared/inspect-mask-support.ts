import type { MattePlane } from './matte-types';
import {
  expandRectWithHalo,
  visibleInspectTiles,
  DEFAULT_INSPECT_TILE_SIZE,
  type PixelRect,
} from './preview-inspect-tiles';
import type { Rect, Size } from './rect';

/** How far, in pixels of the frame, a feature's surroundings may reach before it counts as one of the whole frame. */
export const MAX_INSPECT_SUPPORT_HALO = 256;

/** Of an area's longer side: what tools look at around it. */
const AREA_CONTEXT = 0.25;
/** Below it, a soft mask holds nothing that could be seen. */
const LEAST_SEEN = 0.02;

export const hasSize = ({ width, height }: Size): boolean => width > 0 && height > 0;

const NOWHERE: PixelRect = { x: 0, y: 0, width: 0, height: 0 };

/** The whole pixels that a box touches, with `pad` around them, within the frame. Empty without one. */
export function supportRect(box: Rect | null, pad: number, frame: Size): PixelRect {
  if (!box) return NOWHERE;
  const [left, top] = [Math.floor(box.x), Math.floor(box.y)];
  const width = Math.ceil(box.x + box.width) - left;
  const height = Math.ceil(box.y + box.height) - top;
  const rect = expandRectWithHalo({ x: left, y: top, width, height }, Math.ceil(pad), frame);
  return hasSize(rect) ? rect : NOWHERE;
}

/** Around points in fractions of the frame, each x and y being the first of `stride` numbers. */
export function pointsSupportRect(
  points: ArrayLike<number>,
  stride: number,
  frameWidth: number,
  frameHeight: number,
  pad: number,
): PixelRect {
  const places = Array.from({ length: points.length / stride }, (_, index) => {
    const at = index * stride;
    return [points[at] * frameWidth, points[at + 1] * frameHeight] as const;
  });
  return supportRect(boxAround(places), pad, { width: frameWidth, height: frameHeight });
}

/** Null around nothing. */
export function boxAround(points: Iterable<readonly [x: number, y: number]>): Rect | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of points) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x);
    bottom = Math.max(bottom, y);
  }
  return left > right ? null : { x: left, y: top, width: right - left, height: bottom - top };
}

/** Each look at a zoomed photo asks for it, of masks with a million cells. */
function maskBox({ data, width, height }: MattePlane, frame: Size): Rect | null {
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      if (!(data[at] > LEAST_SEEN)) continue;
      if (column < left) left = column;
      if (column >= right) right = column + 1;
      if (row < top) top = row;
      bottom = row + 1;
    }
  }
  if (bottom === 0) return null;
  const [scaleX, scaleY] = [frame.width / width, frame.height / height];
  return {
    x: left * scaleX,
    y: top * scaleY,
    width: (right - left) * scaleX,
    height: (bottom - top) * scaleY,
  };
}

/** Where a mask over the whole frame shows anything. Empty if it is nowhere. */
export function maskSupportPixelRect(
  mask: MattePlane,
  frameWidth: number,
  frameHeight: number,
  pad: number,
): PixelRect {
  const frame = { width: frameWidth, height: frameHeight };
  return supportRect(maskBox(mask, frame), pad, frame);
}

export const areaHaloPx = (area: Size): number => Math.ceil(AREA_CONTEXT * Math.max(area.width, area.height));

export const maskHaloPx = (mask: MattePlane, frameWidth: number, frameHeight: number): number =>
  areaHaloPx(maskSupportPixelRect(mask, frameWidth, frameHeight, 0));

export interface MaskView {
  viewport: PixelRect;
  frameWidth: number;
  frameHeight: number;
}

export function viewportHitsMaskSupport({
  viewport,
  mask,
  frameWidth,
  frameHeight,
}: MaskView & { mask: MattePlane }): boolean {
  const halo = maskHaloPx(mask, frameWidth, frameHeight);
  return rectsMeet(viewport, maskSupportPixelRect(mask, frameWidth, frameHeight, halo));
}

export const rectsMeet = (a: Rect, b: Rect): boolean =>
  hasSize(a) &&
  hasSize(b) &&
  a.x < b.x + b.width &&
  b.x < a.x + a.width &&
  a.y < b.y + b.height &&
  b.y < a.y + a.height;

export const viewportFullyInsideRect = (viewport: Rect, rect: Rect): boolean =>
  viewport.x >= rect.x &&
  viewport.y >= rect.y &&
  viewport.x + viewport.width <= rect.x + rect.width &&
  viewport.y + viewport.height <= rect.y + rect.height;

/** In pixels. */
export type SupportHalo = number | 'full-frame';

/** The least halo with which each tile of the viewport holds all of each area, with the given one around it. */
export function supportHaloForViewport({
  viewport,
  frameWidth,
  frameHeight,
  tileSize = DEFAULT_INSPECT_TILE_SIZE,
  areas,
  halo: base,
}: MaskView & { tileSize?: number; areas: readonly PixelRect[]; halo: number }): SupportHalo {
  const frame = { width: frameWidth, height: frameHeight };
  const wanted = areas.filter(hasSize).map((area) => expandRectWithHalo(area, base, frame));
  const tiles = visibleInspectTiles({ imageWidth: frameWidth, imageHeight: frameHeight, viewport, tileSize });
  const halo = tiles.reduce(
    (most, { core }) =>
      wanted.reduce(
        (needed, area) =>
          Math.max(
            needed,
            core.x - area.x,
            core.y - area.y,
            area.x + area.width - core.x - core.width,
            area.y + area.height - core.y - core.height,
          ),
        most,
      ),
    base,
  );
  return halo > MAX_INSPECT_SUPPORT_HALO ? 'full-frame' : halo;
}

/** The same for one area, with its own halo. */
export const areaHaloForViewport = (view: MaskView & { tileSize?: number }, area: PixelRect): SupportHalo =>
  supportHaloForViewport({ ...view, areas: [area], halo: areaHaloPx(area) });
