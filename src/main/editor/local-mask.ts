import { clamp } from '#shared/clamp';
import type { LocalMaskProviderId } from '#shared/local-adjustment';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import type { Size } from '#shared/rect';
import { buildFaceSkinMask, buildIrisMask, buildLipsMask } from './local-face-masks';

/**
 * Between the centres of the plane's cells, as every mask is read. `shown` tells how many of them the picture covers, if
 * it doesn't end with a cell.
 */
export function resampleMask(
  plane: Float32Array,
  srcWidth: number,
  srcHeight: number,
  dstWidth: number,
  dstHeight: number,
  shown: Size = { width: srcWidth, height: srcHeight },
): Float32Array {
  if (srcWidth === dstWidth && srcHeight === dstHeight) return plane.slice(0, srcWidth * srcHeight);
  const mask = new Float32Array(dstWidth * dstHeight);
  const across = placesBetween(srcWidth, dstWidth, shown.width);
  const down = placesBetween(srcHeight, dstHeight, shown.height);
  const line = new Float32Array(srcWidth);
  for (let row = 0, at = 0; row < dstHeight; row++) {
    const [above, below] = [down.before[row] * srcWidth, down.after[row] * srcWidth];
    for (let i = 0; i < srcWidth; i++)
      line[i] = plane[above + i] + (plane[below + i] - plane[above + i]) * down.share[row];
    for (let column = 0; column < dstWidth; column++, at++) {
      const left = line[across.before[column]];
      mask[at] = left + (line[across.after[column]] - left) * across.share[column];
    }
  }
  return mask;
}

/** Between which cells of a row so many places lie, and how far on. Looked up for each pixel, that takes ten times as long. */
export function placesBetween(cells: number, count: number, shown = cells) {
  const [before, after, share] = [new Uint32Array(count), new Uint32Array(count), new Float32Array(count)];
  for (let i = 0; i < count; i++) {
    const place = clamp(((i + 0.5) / count) * shown - 0.5, 0, cells - 1);
    before[i] = Math.floor(place);
    after[i] = Math.min(before[i] + 1, cells - 1);
    share[i] = place - before[i];
  }
  return { before, after, share };
}

/** A plain loop: the array's own `map` holds up the event loop for many times as long. */
export function invertMask(mask: Float32Array): Float32Array {
  const inverted = new Float32Array(mask.length);
  for (let at = 0; at < mask.length; at++) inverted[at] = 1 - mask[at];
  return inverted;
}

/** The mean value. */
export const maskCoverage = (mask: Float32Array): number =>
  mask.reduce((sum, value) => sum + value, 0) / Math.max(1, mask.length);

/** Null where the photo has no such thing, or it isn't known yet: never a mask of nothing or of everything. */
export function resolveProviderMask(
  providerId: LocalMaskProviderId,
  { personMask, skyMatte, skinAlpha, faceGeoms = [] }: LocalMaskSources,
  width: number,
  height: number,
): Float32Array | null {
  const stretched = (plane: MattePlane | null) =>
    plane && resampleMask(plane.data, plane.width, plane.height, width, height);
  switch (providerId) {
    case 'subject':
      return stretched(personMask);
    case 'background': {
      const subject = stretched(personMask);
      return subject && invertMask(subject);
    }
    case 'sky':
      return stretched(skyMatte);
    case 'all-skin':
      return stretched(skinAlpha);
    case 'face-skin':
      return skinAlpha && buildFaceSkinMask(faceGeoms, width, height, skinAlpha);
    case 'lips':
      return buildLipsMask(faceGeoms, width, height);
    case 'iris':
      return buildIrisMask(faceGeoms, width, height);
    default:
      return null;
  }
}
