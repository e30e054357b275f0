import {
  DECORATION_ANCHORS,
  DECORATION_GEOMETRY_MODE,
  DECORATION_GEOMETRY_VERSION,
  type DecorationAnchor,
  type DecorationGeometryV2,
} from './album-decoration-types';
import { isOneOf } from './is-one-of';
import { isRecord } from './is-record';

// Every client of the album service gives the same rectangle and refuses the same records.

const KEYS = ['version', 'mode', 'anchor', 'widthLongEdgeRatio', 'insetLongEdgeRatio'] as const;
const MAX_INSET_SHORT_EDGE_RATIO = 0.25;
const TOLERANCE = 1e-12;

/** In the units of the photo's size, from its top-left corner. */
export interface AnchoredDecorationRect {
  x: number;
  y: number;
  width: number;
  height: number;
  inset: number;
  /** The photo left less room than the geometry asks for. */
  wasFitted: boolean;
}

/** The photo's size, and that of the sticker's picture. */
export interface DecorationSizes {
  photoWidth: number;
  photoHeight: number;
  stickerWidth: number;
  stickerHeight: number;
}

/** Also takes the JSON text of a record. Null for all that is no geometry. */
export function parseDecorationGeometryV2(value: unknown): DecorationGeometryV2 | null {
  const record = typeof value === 'string' ? parseJson(value) : value;
  if (!isPlainRecord(record) || Reflect.ownKeys(record).length !== KEYS.length) return null;
  if (!KEYS.every((key) => Object.hasOwn(record, key))) return null;
  const { version, mode, anchor, widthLongEdgeRatio, insetLongEdgeRatio } = record;
  const isValid =
    version === DECORATION_GEOMETRY_VERSION &&
    mode === DECORATION_GEOMETRY_MODE &&
    isOneOf(DECORATION_ANCHORS, anchor) &&
    typeof widthLongEdgeRatio === 'number' &&
    widthLongEdgeRatio > 0 &&
    widthLongEdgeRatio <= 1 &&
    typeof insetLongEdgeRatio === 'number' &&
    insetLongEdgeRatio >= 0 &&
    insetLongEdgeRatio < 0.5;
  return isValid ? { version, mode, anchor, widthLongEdgeRatio, insetLongEdgeRatio } : null;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

export function createAnchoredGeometry(
  anchor: DecorationAnchor,
  widthLongEdgeRatio = 0.18,
  insetLongEdgeRatio = 0.06,
): DecorationGeometryV2 {
  const geometry = parseDecorationGeometryV2({
    version: DECORATION_GEOMETRY_VERSION,
    mode: DECORATION_GEOMETRY_MODE,
    anchor,
    widthLongEdgeRatio,
    insetLongEdgeRatio,
  });
  if (!geometry) throw new RangeError('invalid anchored decoration geometry');
  return geometry;
}

/** The sticker keeps its proportions and shrinks until it fits between the margins. */
export function resolveAnchoredDecorationRect({
  geometry,
  ...sizes
}: DecorationSizes & { geometry: DecorationGeometryV2 }): AnchoredDecorationRect {
  requirePositiveDimensions(sizes);
  const { photoWidth, photoHeight, stickerWidth, stickerHeight } = sizes;
  const longEdge = Math.max(photoWidth, photoHeight);
  const shortEdge = Math.min(photoWidth, photoHeight);

  const wantedWidth = geometry.widthLongEdgeRatio * longEdge;
  const wantedHeight = (wantedWidth * stickerHeight) / stickerWidth;
  const wantedInset = geometry.insetLongEdgeRatio * longEdge;
  const inset = Math.min(wantedInset, shortEdge * MAX_INSET_SHORT_EDGE_RATIO);
  const fit = Math.min(1, (photoWidth - 2 * inset) / wantedWidth, (photoHeight - 2 * inset) / wantedHeight);
  const width = wantedWidth * fit;
  const height = wantedHeight * fit;

  const { anchor } = geometry;
  const isCentred = anchor === 'center';
  const right = photoWidth - inset - width;
  const bottom = photoHeight - inset - height;
  return {
    x: isCentred ? (photoWidth - width) / 2 : anchor.endsWith('right') ? right : inset,
    y: isCentred ? (photoHeight - height) / 2 : anchor.startsWith('bottom') ? bottom : inset,
    width,
    height,
    inset,
    wasFitted: Math.abs(inset - wantedInset) > TOLERANCE || fit < 1 - TOLERANCE,
  };
}

function requirePositiveDimensions(sizes: DecorationSizes) {
  const { photoWidth, photoHeight, stickerWidth, stickerHeight } = sizes;
  const areSizes = [photoWidth, photoHeight, stickerWidth, stickerHeight].every(
    (size) => Number.isFinite(size) && size > 0,
  );
  if (!areSizes) throw new RangeError('photo and sticker dimensions must be finite positives');
}
