import { clamp } from '#shared/clamp';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { ModelTensor } from '../../ai/run-model';

/** As most models take a picture: all red values, then all green, then all blue ones. */
export function planarFrame({ rgb, width, height }: RgbFrame): ModelTensor {
  const pixels = width * height;
  if (rgb.length !== 3 * pixels) throw new Error(`${rgb.length} values for ${width} x ${height} pixels`);
  const data = new Float32Array(rgb.length);
  for (let pixel = 0, at = 0; pixel < pixels; pixel++) {
    for (let channel = 0; channel < 3; channel++, at++) data[channel * pixels + pixel] = rgb[at];
  }
  return { data, dims: [1, 3, height, width] };
}

/** One of a tensor's planes as a matte. */
export function planeOf({ data, dims }: ModelTensor, index = 0): MattePlane {
  const [height, width] = dims.slice(-2);
  const plane = data.slice(index * width * height, (index + 1) * width * height);
  return { data: plane.map((value) => clamp(value, 0, 1)), width, height };
}
