/*
 * Works out whether a local adjustment layer can be seen in a viewport, how much halo the tiles
 * need for its mask, and how a manual mask reads in a tile's fractions. Radial and brush masks
 * share one path: the largest radius in pixels gives both the halo and the box that the viewport
 * test and the tile halo rest on. Linear masks have no radius, so they are tested and remapped but
 * ask for no halo.
 */
import type { InspectGlobalMasks } from './inspect-global-masks';
import {
  boxAround,
  MAX_INSPECT_SUPPORT_HALO,
  rectsMeet,
  supportHaloForViewport,
  supportRect,
  viewportHitsMaskSupport,
  type MaskView,
  type SupportHalo,
} from './inspect-mask-support';
import { tileFractions } from './inspect-reshape-coords';
import {
  workingLocalLayers,
  type BrushMask,
  type LinearMask,
  type LocalAdjustmentLayer,
  type ManualMask,
  type RadialMask,
} from './local-adjustment';
import type { PixelRect } from './preview-inspect-tiles';
import type { ProcessParams } from './process-params';
import type { Rect, Size } from './rect';

/** Of a mask's radius: what may be looked at around it. */
const RADIUS_CONTEXT = 0.5;

type RoundMask = RadialMask | BrushMask;
interface LocalView {
  params: Partial<ProcessParams>;
  frameWidth: number;
  frameHeight: number;
}

/**
 * Strokes marked `erase` widen neither the radius nor the box.
 */
const paintedStrokes = ({ strokes }: BrushMask) => strokes.filter(({ erase }) => !erase);

/** The largest one. Lengths of a mask are shares of the shorter edge. */
function radiusPx(mask: RoundMask, { width, height }: Size): number {
  // A stroke's own radius goes before the mask's, and the 0 keeps a brush without painted strokes
  // from giving -Infinity. With `outer` 0.1 in a frame of 6000 x 4000 the result is 400 px, and
  // the halo 200.
  const radius =
    mask.kind === 'radial'
      ? mask.outer
      : Math.max(0, ...paintedStrokes(mask).map((stroke) => stroke.radius ?? mask.radius));
  return Math.min(width, height) * radius;
}

const haloPx = (mask: RoundMask, frame: Size) => Math.ceil(RADIUS_CONTEXT * radiusPx(mask, frame));

/** The box around all that the mask may cover; null where nothing was painted. */
function boxOf(mask: RoundMask, frame: Size): Rect | null {
  const radius = radiusPx(mask, frame);
  const centres =
    mask.kind === 'radial'
      ? [{ x: mask.cx, y: mask.cy }]
      : paintedStrokes(mask).flatMap(({ points }) => points);
  // Growing this box by the largest radius may leave room around thinner strokes, but cuts none
  // off.
  const box = boxAround(centres.map(({ x, y }) => [x * frame.width, y * frame.height] as const));
  return (
    box && {
      x: box.x - radius,
      y: box.y - radius,
      width: box.width + 2 * radius,
      height: box.height + 2 * radius,
    }
  );
}

interface ManualView<Mask> extends MaskView {
  def: Mask;
}

function viewportHitsRound({ viewport, def, frameWidth, frameHeight }: ManualView<RoundMask>): boolean {
  const box = boxOf(def, { width: frameWidth, height: frameHeight });
  return box !== null && rectsMeet(viewport, box);
}

export const viewportHitsRadialSupport = (view: ManualView<RadialMask>) => viewportHitsRound(view);
export const viewportHitsBrushSupport = (view: ManualView<BrushMask>) => viewportHitsRound(view);

/** Whether any of it lies past the line at which the gradient begins. */
export function viewportHitsLinearSupport({
  viewport: { x, y, width, height },
  def: { x0, y0, x1, y1 },
  frameWidth,
  frameHeight,
}: ManualView<LinearMask>): boolean {
  const [across, down] = [(x1 - x0) * frameWidth, (y1 - y0) * frameHeight];
  // Positive beyond the line through the start point at right angles to the gradient. It is
  // reckoned in pixels, since fractions would tilt that line in a frame that isn't square.
  const past = (px: number, py: number) => (px - x0 * frameWidth) * across + (py - y0 * frameHeight) * down;
  // The value changes evenly across the viewport, so its greatest lies at a corner and four tests
  // suffice.
  return [x, x + width].some((px) => [y, y + height].some((py) => past(px, py) > 0));
}

export interface LocalSupportContext extends MaskView {
  masks?: InspectGlobalMasks | null;
}

/** Nothing that the layer changes can be seen in the viewport. */
export function inspectLocalLayerMissesSupport(
  { providerId, manualMask, maskArtifactId }: LocalAdjustmentLayer,
  { masks, ...view }: LocalSupportContext,
): boolean {
  // A mask that isn't there proves no miss, so the answer is then false.
  const misses = (mask: InspectGlobalMasks['personMask'] | undefined) =>
    mask != null && !viewportHitsMaskSupport({ ...view, mask });
  switch (manualMask?.kind) {
    case 'radial':
      return !viewportHitsRadialSupport({ ...view, def: manualMask });
    case 'brush':
      return !viewportHitsBrushSupport({ ...view, def: manualMask });
    case 'linear':
      return !viewportHitsLinearSupport({ ...view, def: manualMask });
  }
  if (providerId === 'subject') return misses(masks?.personMask);
  if (providerId === 'sky') return misses(masks?.skyMatte);
  if (providerId === 'all-skin') return misses(masks?.skinAlpha);
  // Providers without a test here, such as 'background', count as seen.
  return providerId === 'sam' && misses(masks?.artifacts?.[maskArtifactId ?? '']);
}

export const inspectRadialNeedsFullFrame = (frameWidth: number, frameHeight: number, mask: RadialMask) =>
  haloPx(mask, { width: frameWidth, height: frameHeight }) > MAX_INSPECT_SUPPORT_HALO;

export const inspectBrushNeedsFullFrame = (frameWidth: number, frameHeight: number, mask: BrushMask) =>
  haloPx(mask, { width: frameWidth, height: frameHeight }) > MAX_INSPECT_SUPPORT_HALO;

const isRound = (mask: ManualMask | undefined): mask is RoundMask =>
  mask?.kind === 'radial' || mask?.kind === 'brush';
const roundMasks = (params: Partial<ProcessParams>) =>
  workingLocalLayers(params)
    .map(({ manualMask }) => manualMask)
    .filter(isRound);

export const inspectLocalSupportHaloPx = ({ params, frameWidth, frameHeight }: LocalView): number =>
  Math.max(0, ...roundMasks(params).map((mask) => haloPx(mask, { width: frameWidth, height: frameHeight })));

export const canPlanInspectLocalTiles = (view: LocalView): boolean =>
  inspectLocalSupportHaloPx(view) <= MAX_INSPECT_SUPPORT_HALO;

export function inspectLocalHaloForViewport(
  view: LocalView & { viewport: PixelRect; tileSize?: number },
): SupportHalo {
  // The boxes go in without padding because supportHaloForViewport adds the halo itself; unpainted
  // brushes become empty areas, which it drops. A mask reaching to x = 1080 with a halo of 40 asks
  // for 96 px beyond a tile that ends at 1024.
  const frame = { width: view.frameWidth, height: view.frameHeight };
  return supportHaloForViewport({
    ...view,
    areas: roundMasks(view.params).map((mask) => supportRect(boxOf(mask, frame), 0, frame)),
    halo: inspectLocalSupportHaloPx(view),
  });
}

/** The same mask in fractions of a tile, whose shorter edge its lengths then count in. */
export function remapManualMaskToTile(
  mask: ManualMask,
  ...tile: Parameters<typeof tileFractions>
): ManualMask {
  const [, , tileWidth, tileHeight, frameWidth, frameHeight] = tile;
  const { x, y } = tileFractions(...tile);
  // For a tile of 1000 x 800 in a frame of 6000 x 4000 this is 5: a radius of 0.1 becomes 0.5, and
  // both are 400 px.
  const lengths = Math.min(frameWidth, frameHeight) / Math.min(tileWidth, tileHeight);
  switch (mask.kind) {
    case 'radial':
      return {
        ...mask,
        cx: x(mask.cx),
        cy: y(mask.cy),
        inner: lengths * mask.inner,
        outer: lengths * mask.outer,
      };
    case 'linear':
      return { ...mask, x0: x(mask.x0), y0: y(mask.y0), x1: x(mask.x1), y1: y(mask.y1) };
    // A stroke without a radius gets none here, so it still falls back on the mask's, which is
    // already scaled.
    case 'brush':
      return {
        ...mask,
        radius: lengths * mask.radius,
        strokes: mask.strokes.map((stroke) => ({
          ...stroke,
          ...(stroke.radius && { radius: lengths * stroke.radius }),
          points: stroke.points.map((point) => ({ x: x(point.x), y: y(point.y) })),
        })),
      };
    default:
      return { ...mask };
  }
}
