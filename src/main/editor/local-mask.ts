import type { LocalMaskProviderId } from '#shared/local-adjustment';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { buildFaceSkinMask, buildIrisMask, buildLipsMask } from './local-face-masks';

/** Between the centres of the plane's cells, as every mask is read. */
export function resampleMask(
  plane: Float32Array,
  srcWidth: number,
  srcHeight: number,
  dstWidth: number,
  dstHeight: number,
): Float32Array {
  const source = { data: plane, width: srcWidth, height: srcHeight };
  const mask = new Float32Array(dstWidth * dstHeight);
  if (srcWidth === dstWidth && srcHeight === dstHeight) mask.set(plane);
  else {
    for (let row = 0, at = 0; row < dstHeight; row++) {
      for (let column = 0; column < dstWidth; column++, at++)
        mask[at] = planeValueAt(source, (column + 0.5) / dstWidth, (row + 0.5) / dstHeight);
    }
  }
  return mask;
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
