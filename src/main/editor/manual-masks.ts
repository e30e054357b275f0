import { drawStrokes, maskRange, type StrokeLine } from '#pellux-native';
import { drawMask } from '#shared/drawn-mask';
import type {
  BrushMask,
  ColorRangeMask,
  LinearMask,
  LuminanceRangeMask,
  ManualMask,
  RadialMask,
} from '#shared/local-adjustment';
import type { SessionPixelSample } from '#shared/local-mask-types';
import { luma } from '#shared/luma';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Size } from '#shared/rect';
import { clamp } from '#shared/clamp';
import { hueOf } from '#shared/skin-color-voter';
import { resampleMask } from './local-mask';
import { dequantizeU8ToUnitInterval } from './unit-bytes';

const linesOf = ({ strokes, radius }: BrushMask): StrokeLine[] =>
  strokes.map((stroke) => {
    const count = stroke.points.length;
    const points = new Float32Array(2 * count);
    for (let i = 0; i < count; i++) {
      points[2 * i] = stroke.points[i].x;
      points[2 * i + 1] = stroke.points[i].y;
    }
    return { points, count, radius: stroke.radius ?? radius, erase: stroke.erase };
  });

export const buildBrushMask = (mask: BrushMask, width: number, height: number): Float32Array =>
  drawStrokes(linesOf(mask), new Float32Array(width * height), width, height, { atOnce: true });

export const buildLinearGradientMask = (mask: LinearMask, width: number, height: number) =>
  buildGradientMask(mask, width, height);

export const buildRadialGradientMask = (mask: RadialMask, width: number, height: number) =>
  buildGradientMask(mask, width, height);

function buildGradientMask(mask: LinearMask | RadialMask, width: number, height: number): Float32Array {
  const pixels = new Uint8Array(width * height);
  drawMask({ width, height, pixels }, mask);
  return dequantizeU8ToUnitInterval(pixels);
}

export const buildColorRangeMask = (mask: ColorRangeMask, ...sizes: RangeSizes) =>
  buildRangeMask(mask, ...sizes);

export const buildLuminanceRangeMask = (mask: LuminanceRangeMask, ...sizes: RangeSizes) =>
  buildRangeMask(mask, ...sizes);

type RangeSizes = [rgb: Float32Array, rgbWidth: number, rgbHeight: number, width: number, height: number];

function buildRangeMask(
  mask: ColorRangeMask | LuminanceRangeMask,
  ...[rgb, rgbWidth, rgbHeight, width, height]: RangeSizes
): Float32Array {
  const found = maskRange(rgb, new Uint8Array(rgbWidth * rgbHeight), mask, { atOnce: true });
  return resampleMask(dequantizeU8ToUnitInterval(found), rgbWidth, rgbHeight, width, height);
}

/** At a size of one's choice. Ranges are read from the frame. */
export function buildManualMask(
  mask: ManualMask,
  { rgb, width: rgbWidth, height: rgbHeight }: RgbFrame,
  width: number,
  height: number,
): Float32Array {
  if (mask.kind === 'brush') return buildBrushMask(mask, width, height);
  if (mask.kind === 'linear' || mask.kind === 'radial') return buildGradientMask(mask, width, height);
  return buildRangeMask(mask, rgb, rgbWidth, rgbHeight, width, height);
}

export function sampleImageAtNorm(
  rgb: Float32Array,
  width: number,
  height: number,
  x: number,
  y: number,
): SessionPixelSample {
  const column = clamp(Math.floor(x * width), 0, width - 1);
  const row = clamp(Math.floor(y * height), 0, height - 1);
  const [r, g, b] = rgb.subarray(3 * (row * width + column));
  const val = Math.max(r, g, b);
  const spread = val - Math.min(r, g, b);
  return {
    hue: hueOf(r, g, b, val, spread),
    sat: val > 0 ? spread / val : 0,
    val,
    luma: luma(r, g, b),
  };
}

/** Enlarged, a stroke still has soft and round edges. */
const CELLS_PER_RADIUS = 16;
const MAX_CELLS = 2048;

/** By their sizes. */
const planes = new WeakMap<BrushMask, Map<string, Promise<MattePlane>>>();

/**
 * Painted strokes as the engine takes them, for frames in which the photo has that size: made once for each mask,
 * however often it is used. More cells than pixels would only cost time.
 */
export function brushPlane(mask: BrushMask, photo: Size): Promise<MattePlane> {
  const radii = mask.strokes.map(({ radius = mask.radius }) => radius);
  const edge = Math.min(photo.width, photo.height);
  const cells = Math.min(MAX_CELLS, Math.ceil(CELLS_PER_RADIUS / Math.min(1, ...radii)), Math.ceil(edge));
  // The same edit may be on photos of other shapes; frames of one photo differ by their rounding.
  const size = `${cells} ${Math.round((50 * photo.width) / photo.height)}`;
  let drawn = planes.get(mask);
  if (!drawn) planes.set(mask, (drawn = new Map()));
  let plane = drawn.get(size);
  if (!plane) {
    const [width, height] = [photo.width, photo.height].map((side) => Math.round((side * cells) / edge));
    const strokes = drawStrokes(linesOf(mask), new Float32Array(width * height), width, height);
    drawn.set(size, (plane = strokes.then((data) => ({ data, width, height }))));
  }
  return plane;
}
