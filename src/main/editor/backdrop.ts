import { luma } from '#shared/luma';
import type { Backdrop, MatteBorder, MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { planeValueAt } from '#shared/plane-value';
import { smoothstep } from '#shared/ramps';
import { boxMean } from './sky/planes';

export const BACKDROP_LONG_EDGE = 384;

/** Of the frame's long edge. What is smaller vanishes; the fall of the light stays. */
const BLUR = 0.04;
const MAX_LIFT = 2;

/** The frame is a small one already. */
export function measureBackdrop({ rgb, width, height }: RgbFrame, person: MattePlane): Backdrop {
  const behind = new Float32Array(width * height);
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      // Hair at its ends is half background, and would leave a shade of itself.
      behind[at] = (1 - planeValueAt(person, (column + 0.5) / width, (row + 0.5) / height)) ** 4;
    }
  }
  const radius = BLUR * Math.max(width, height);
  const plain = { rgb: boxBlurMasked(rgb, behind, width, height, radius), width, height };

  const light = lightOf(rgb);
  const around = boxBlurMasked(light, behind, width, height, radius);
  const mean = weightedMean(light, behind);
  const lift = around.map((value) =>
    Math.max(-MAX_LIFT, Math.min(MAX_LIFT, Math.log2((mean + TOE) / (value + TOE)))),
  );
  return { plain, lift: { data: lift, width, height } };
}

/** Of the frame's long edge: as wide as a matte is soft. */
const NEAR = 0.02;
/** Squared differences of colour that are no more than noise. */
const NOISE = 0.003;

/** What lies beside the edge of what is to be replaced; the matte is 1 there. The frame is a small one already. */
export function measureBorder({ rgb, width, height }: RgbFrame, matte: MattePlane): MatteBorder {
  const size = { width, height };
  const count = width * height;
  const reach = Math.max(1, Math.round(NEAR * Math.max(width, height)));
  const blurred = (plane: Float32Array) => {
    for (let box = 0; box < BOXES; box++) plane = boxMean(plane, size, reach);
    return plane;
  };
  const share = new Float32Array(count);
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++)
      share[at] = planeValueAt(matte, (column + 0.5) / width, (row + 0.5) / height);
  }
  // Red, green, blue, and how much they vary.
  const looks = Array.from({ length: 4 }, () => new Float32Array(count));
  for (let at = 0; at < count; at++) {
    for (let c = 0; c < 3; c++) {
      looks[c][at] = rgb[3 * at + c];
      looks[3][at] += rgb[3 * at + c] ** 2;
    }
  }

  const side = (isReplaced: boolean) => {
    const weights = new Float32Array(count);
    let total = NEARLY_NONE;
    for (let at = 0; at < count; at++) {
      weights[at] = smoothstep(0.85, 0.98, isReplaced ? share[at] : 1 - share[at]);
      total += weights[at];
    }
    const near = blurred(weights);
    const [r, g, b, squares] = looks.map((look) => {
      const weighted = new Float32Array(count);
      let sum = 0;
      for (let at = 0; at < count; at++) sum += weighted[at] = weights[at] * look[at];
      const means = blurred(weighted);
      // Where none of this side is near, it is the mean of all.
      for (let at = 0; at < count; at++)
        means[at] = (means[at] + (NEARLY_NONE * sum) / total) / (near[at] + NEARLY_NONE);
      return means;
    });
    return { near, colour: [r, g, b], squares };
  };
  const [there, here] = [side(true), side(false)];
  const [replaced, kept] = [new Float32Array(3 * count), new Float32Array(3 * count)];
  const clarity = new Float32Array(count);
  for (let at = 0; at < count; at++) {
    let [apart, spread] = [0, there.squares[at] + here.squares[at]];
    for (let c = 0; c < 3; c++) {
      const [other, own] = [there.colour[c][at], here.colour[c][at]];
      replaced[3 * at + c] = other;
      kept[3 * at + c] = own;
      apart += (other - own) ** 2;
      spread -= other ** 2 + own ** 2;
    }
    const isNear = smoothstep(0.005, 0.05, Math.min(there.near[at], here.near[at]));
    clarity[at] = (isNear * apart) / (apart + Math.max(0, spread) + NOISE);
  }
  return {
    replaced: { rgb: replaced, ...size },
    kept: { rgb: kept, ...size },
    clarity: { data: clarity, ...size },
    share: { data: boxMean(share, size, 1), ...size },
  };
}

/** The noise of black is no lack of light. */
const TOE = 0.005;

const lightOf = (rgb: Float32Array) =>
  Float32Array.from({ length: rgb.length / 3 }, (_, at) =>
    luma(rgb[3 * at], rgb[3 * at + 1], rgb[3 * at + 2]),
  );

function weightedMean(values: Float32Array, weights: Float32Array): number {
  const sum = values.reduce((total, value, at) => total + value * weights[at], 0);
  return sum / Math.max(1e-6, weights.reduce((total, weight) => total + weight, 0)); // prettier-ignore
}

/** Three boxes after one another come close to the soft kernel of that deviation. */
const BOXES = 3;

/**
 * The mean around each cell, in which others count by their weight alone; any number of channels. Where no weight is
 * near, it is the mean of all.
 */
export function boxBlurMasked(
  values: Float32Array,
  weights: Float32Array,
  width: number,
  height: number,
  deviation: number,
): Float32Array {
  const channels = values.length / weights.length;
  const step = channels + 1;
  const sums = new Float64Array(step * weights.length);
  weights.forEach((weight, at) => {
    for (let c = 0; c < channels; c++) sums[step * at + c] = weight * values[channels * at + c];
    sums[step * at + channels] = weight;
  });
  boxBlur(sums, width, height, deviation, step);
  const means = Array.from({ length: channels }, (_, c) =>
    weightedMean(channels === 1 ? values : values.filter((_, at) => at % channels === c), weights),
  );
  return values.map((_, at) => {
    const [cell, c] = [Math.floor(at / channels), at % channels];
    const weight = sums[step * cell + channels];
    return (sums[step * cell + c] + NEARLY_NONE * means[c]) / (weight + NEARLY_NONE);
  });
}

const NEARLY_NONE = 1e-6;

/** In place, with nothing around it. */
export function boxBlur(
  values: Float64Array,
  width: number,
  height: number,
  deviation: number,
  channels = 1,
) {
  const radius = Math.max(0, Math.round((Math.sqrt((12 * deviation ** 2) / BOXES + 1) - 1) / 2));
  const line = new Float64Array(Math.max(width, height));
  for (let box = 0; box < BOXES; box++) {
    for (let c = 0; c < channels; c++) {
      for (let y = 0; y < height; y++)
        blurLine(values, c + channels * y * width, channels, width, radius, line);
      for (let x = 0; x < width; x++)
        blurLine(values, c + channels * x, channels * width, height, radius, line);
    }
  }
}

/** In place: each value becomes the mean over its neighbours, of which there are none beyond the ends. */
function blurLine(
  values: Float64Array,
  start: number,
  step: number,
  length: number,
  radius: number,
  line: Float64Array,
) {
  let sum = 0;
  for (let i = 0; i < length; i++) line[i] = values[start + i * step];
  for (let i = 0; i < Math.min(radius, length); i++) sum += line[i];
  const share = 1 / (2 * radius + 1);
  for (let i = 0; i < length; i++) {
    if (i + radius < length) sum += line[i + radius];
    if (i > radius) sum -= line[i - radius - 1];
    values[start + i * step] = sum * share;
  }
}
