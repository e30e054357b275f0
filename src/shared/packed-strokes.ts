import type { BrushMask, BrushStroke, LocalAdjustmentLayer, MaskPoint } from './local-adjustment';
import type { PersistedPhotoEdit } from './photo-edit-types';
import { STALE_RENDER_REQUEST } from './preview-session-types';
import type { ProcessParams } from './process-params';

/**
 * Painted strokes hold thousands of points, and every frame is asked for with all of them. Between the processes they
 * go as rows of numbers, made once for each mask, and are read only when they have changed.
 */
interface PackedBrush extends Omit<BrushMask, 'strokes'> {
  /** No other mask of any page has it. */
  id: string;
  /** Two for each point: in ten-thousandths, as the hand leaves them, or any numbers. */
  points: Uint16Array | Float64Array;
  /** Three for each stroke: its number of points, whether it erases, and its radius, or 0 without one. */
  strokes: Float64Array;
}

const GRID = 10_000;

const packed = new WeakMap<BrushMask, PackedBrush>();

// There may be two hundred thousand points in an edit: plain loops, and nothing made for each of them.

function packBrush(mask: BrushMask): PackedBrush {
  let brush = packed.get(mask);
  if (!brush) {
    const points = packPoints(mask.strokes);
    const strokes = mask.strokes.flatMap(({ points, erase, radius = 0 }) => [
      points.length,
      Number(erase),
      radius,
    ]);
    brush = { ...mask, id: crypto.randomUUID(), points, strokes: Float64Array.from(strokes) };
    packed.set(mask, brush);
  }
  return brush;
}

function packPoints(strokes: readonly BrushStroke[]): PackedBrush['points'] {
  const places = new Float64Array(2 * strokes.reduce((sum, { points }) => sum + points.length, 0));
  const onGrid = new Uint16Array(places.length);
  let at = 0;
  for (const { points } of strokes) {
    for (const { x, y } of points) {
      places[at++] = x;
      places[at++] = y;
    }
  }
  for (at = 0; at < places.length; at++) {
    onGrid[at] = Math.round(places[at] * GRID);
    if (onGrid[at] / GRID !== places[at]) return places;
  }
  return onGrid;
}

function unpackBrush({ id: _id, points, strokes, ...mask }: PackedBrush): BrushMask {
  const unit = points instanceof Uint16Array ? GRID : 1;
  const read: BrushStroke[] = [];
  for (let at = 0, next = 0; at < strokes.length; at += 3) {
    const [count, erase, radius] = strokes.subarray(at, at + 3);
    const own: MaskPoint[] = [];
    for (const end = next + 2 * count; next < end; next += 2)
      own.push({ x: points[next] / unit, y: points[next + 1] / unit });
    read.push({ erase: erase === 1, ...(radius > 0 && { radius }), points: own });
  }
  return { ...mask, strokes: read };
}

type Params = Partial<ProcessParams>;
type Mask = LocalAdjustmentLayer['manualMask'];

/** The same record where nothing is painted. */
function withMasks<Some extends Params>(params: Some, change: (mask: Mask, layerId: string) => Mask): Some {
  const layers = params.localAdjustments;
  if (!Array.isArray(layers) || !layers.some((layer) => layer?.manualMask?.kind === 'brush')) return params;
  return {
    ...params,
    localAdjustments: layers.map((layer) =>
      layer?.manualMask?.kind === 'brush'
        ? { ...layer, manualMask: change(layer.manualMask, layer.id) }
        : layer,
    ),
  };
}

type Numbers = Uint16Array | Float64Array;

function same(a: Numbers, b: Numbers): boolean {
  if (a.length !== b.length) return false;
  // Steps of one edit share them.
  if (a.buffer === b.buffer && a.byteOffset === b.byteOffset) return true;
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}

/** Steps back hold older states of the same masks. */
const MAX_STATES = 64;

/** One way for strokes: the page has the one end, the main process the other. */
export function createStrokeWay() {
  /** With the message before. Of an older one, the other end may have forgotten them. */
  let sent = new Set<PackedBrush>();
  const known: { layerId: string; brush: PackedBrush; mask: BrushMask }[] = [];

  const pack = <Some extends Params>(params: Some, isBrief = false): Some => {
    const before = sent;
    sent = new Set();
    return withMasks(params, (mask) => {
      if (mask?.kind !== 'brush' || !Array.isArray(mask.strokes)) return mask;
      const brush = packBrush(mask);
      sent.add(brush);
      const { kind, id } = brush;
      return (isBrief && before.has(brush) ? { kind, id } : brush) as unknown as Mask;
    });
  };

  const read = (mask: Mask, layerId: string): Mask => {
    if (mask?.kind !== 'brush' || !('id' in mask)) return mask;
    const brush = mask as unknown as PackedBrush;
    const isWhole = 'points' in brush;
    const index = known.findIndex(
      (one) =>
        one.brush.id === brush.id ||
        (isWhole &&
          one.layerId === layerId &&
          one.brush.radius === brush.radius &&
          same(one.brush.strokes, brush.strokes) &&
          same(one.brush.points, brush.points)),
    );
    if (index < 0 && !isWhole) throw new Error(STALE_RENDER_REQUEST);
    const [found] = index < 0 ? [{ layerId, brush, mask: unpackBrush(brush) }] : known.splice(index, 1);
    // The older message can go.
    known.unshift(isWhole ? { ...found, brush } : found);
    known.length = Math.min(known.length, MAX_STATES);
    return found.mask;
  };

  return {
    /** `isBrief` only names the masks that the message before had as well: for frames that follow the hand. */
    pack,
    /** What comes again unchanged is the same record again, and with it all that was made of it. */
    read: <Some extends Params>(params: Some): Some => withMasks(params, read),
  };
}

/** The same for all that an edit's file holds. */
export function editWithStrokes(
  edit: PersistedPhotoEdit,
  change: <Some extends Params>(params: Some) => Some,
): PersistedPhotoEdit {
  const { params, undoHistory, undoHistoryV2 } = edit;
  return {
    ...edit,
    params: change(params),
    ...(undoHistory && { undoHistory: undoHistory.map((params) => change(params)) }),
    ...(undoHistoryV2 && {
      undoHistoryV2: undoHistoryV2.map((step) => ({ ...step, params: change(step.params) })),
    }),
  };
}
