import { invert, mapPoint, scaling } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import { UNIT } from '#shared/displayed-frame';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { ProcessParams } from '#shared/process-params';
import { stageEntry } from '#shared/stages';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';

type StyleLutParams = Partial<Pick<ProcessParams, 'styleLutPath' | 'styleLutIntensity'>>;

export const styleLutNeedsPersonProtect = (params: StyleLutParams): boolean =>
  stageEntry('color').needs(params).includes('person');

export function shouldApplyStyleLutPersonProtect(
  params: StyleLutParams,
  mask: MattePlane | null | undefined,
): mask is MattePlane {
  return (
    styleLutNeedsPersonProtect(params) &&
    mask != null &&
    mask.width > 0 &&
    mask.height > 0 &&
    mask.data?.length === mask.width * mask.height
  );
}

/**
 * Two grades of one frame, the second where the mask shows people. The mask lies over the whole photo, which without
 * `photoToBuffer` is the frame, and mixes light, as the engine does when it grades both in one go.
 */
export function compositeStyleLutPersonProtect(
  background: Float32Array,
  person: Float32Array,
  width: number,
  height: number,
  mask: MattePlane,
  photoToBuffer = scaling(UNIT, { width, height }),
): Float32Array {
  const toPhoto = invert(photoToBuffer);
  const mixed = new Float32Array(background);
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const place = mapPoint(toPhoto, { x: x + 0.5, y: y + 0.5 });
      const share = clamp(planeValueAt(mask, place.x, place.y), 0, 1);
      for (const end = i + 3; i < end; i++) {
        if (share === 1) mixed[i] = person[i]!;
        else if (share > 0 && person[i] !== background[i]) {
          const light = linearFromSrgb(background[i]);
          mixed[i] = srgbFromLinear(light + share * (linearFromSrgb(person[i]) - light));
        }
      }
    }
  }
  return mixed;
}
