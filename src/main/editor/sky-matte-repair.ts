import { clamp } from '#shared/clamp';
import { luma } from '#shared/luma';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { planeValueAt } from '#shared/plane-value';
import { boxBlurMasked } from './backdrop';

/** From here on the model is sure of sky, or of anything else. */
const SKY = 0.9;
const NO_SKY = 0.05;
/** Colours that are less apart, as a sum over the channels, may be the same sky. */
const SAME_COLOUR = 0.2;

/** What the model gets wrong in nearly every photo, put right by the photo's own colours; a plane of the frame's size. */
export function refineSkyMatteGuided(
  rgb: Float32Array,
  width: number,
  height: number,
  matte: Float32Array,
  matteWidth: number,
  matteHeight: number,
): Float32Array {
  const frame = { rgb, width, height };
  const sky = inSizeOf(frame, { data: matte, width: matteWidth, height: matteHeight });
  fillTopStrip(frame, sky);
  fillHoles(frame, sky);
  return followEdges(frame, sky);
}

function inSizeOf({ width, height }: RgbFrame, plane: MattePlane): Float32Array {
  if (plane.width === width && plane.height === height) return plane.data.slice();
  const data = new Float32Array(width * height);
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      data[at] = planeValueAt(plane, (column + 0.5) / width, (row + 0.5) / height);
    }
  }
  return data;
}

const distance = (rgb: Float32Array, a: number, b: number) =>
  Math.abs(rgb[3 * a] - rgb[3 * b]) +
  Math.abs(rgb[3 * a + 1] - rgb[3 * b + 1]) +
  Math.abs(rgb[3 * a + 2] - rgb[3 * b + 2]);

/** Of the frame's height. */
const STRIP = 0.15;

/** Along the photo's upper edge, the model sees no sky. */
function fillTopStrip({ rgb, width, height }: RgbFrame, sky: Float32Array) {
  const depth = Math.ceil(STRIP * height);
  for (let x = 0; x < width; x++) {
    let row = 0;
    while (row <= depth && row < height && sky[row * width + x] < SKY) row++;
    if (row > depth || row >= height) continue;
    // Upwards from there, as far as it is the same sky: a branch or a roof ends it.
    for (let at = (row - 1) * width + x; at >= 0; at -= width) {
      if (distance(rgb, at, at + width) > SAME_COLOUR / 2 || distance(rgb, at, row * width + x) > SAME_COLOUR)
        break;
      sky[at] = sky[row * width + x];
    }
  }
}

/** Of the frame's area; in small frames some cells. */
const HOLE = 0.0005;
const SMALL_HOLE = 16;
/** How far down the frame nothing but sky has the colour of sky. */
const UPPER_PART = 0.6;

/** Specks within the sky that look like it: cloud, haze, the sun. */
function fillHoles({ rgb, width, height }: RgbFrame, sky: Float32Array) {
  const largest = Math.max(SMALL_HOLE, HOLE * width * height);
  const seen = new Uint8Array(sky.length);
  const end = Math.floor(UPPER_PART * height) * width;
  for (let start = 0; start < end; start++) {
    if (seen[start] || sky[start] >= SKY) continue;
    const hole = [start];
    const rim: number[] = [];
    seen[start] = 1;
    let isOpen = false;
    for (let next = 0; next < hole.length; next++) {
      const at = hole[next];
      const x = at % width;
      for (const [isInside, neighbour] of [
        [x > 0, at - 1],
        [x < width - 1, at + 1],
        [at >= width, at - width],
        [at + width < sky.length, at + width],
      ] as const) {
        if (!isInside) isOpen = true;
        else if (sky[neighbour] >= SKY) rim.push(neighbour);
        else if (!seen[neighbour]) {
          seen[neighbour] = 1;
          hole.push(neighbour);
        }
      }
    }
    if (isOpen || hole.length > largest || hole.at(-1)! >= end) continue;
    const looksLikeSky = hole.every((at, i) => distance(rgb, at, rim[i % rim.length]) < SAME_COLOUR);
    if (looksLikeSky) for (const at of hole) sky[at] = 1;
  }
}

/** Of the frame's long edge. */
const EDGE = 0.004;
const SMOOTH = 1e-4;
const MOST_MOVED = 0.18;

/** Where the model is in doubt, the matte goes over where the picture does. */
function followEdges({ rgb, width, height }: RgbFrame, sky: Float32Array): Float32Array {
  const everywhere = new Float32Array(sky.length).fill(1);
  const deviation = Math.max(1.5, EDGE * Math.max(width, height));
  const light = sky.map((_, at) => luma(rgb[3 * at], rgb[3 * at + 1], rgb[3 * at + 2]));
  const mean = (of: (at: number) => number) =>
    boxBlurMasked(sky.map((_, at) => of(at)), everywhere, width, height, deviation); // prettier-ignore
  const [meanLight, meanSky] = [mean((at) => light[at]), mean((at) => sky[at])];
  const [squares, products] = [mean((at) => light[at] ** 2), mean((at) => light[at] * sky[at])];
  const slope = sky.map(
    (_, at) => (products[at] - meanLight[at] * meanSky[at]) / (squares[at] - meanLight[at] ** 2 + SMOOTH),
  );
  const [meanSlope, meanLevel] = [
    mean((at) => slope[at]),
    mean((at) => meanSky[at] - slope[at] * meanLight[at]),
  ];
  return sky.map((value, at) => {
    if (value <= NO_SKY || value >= 1 - NO_SKY) return value;
    const guided = clamp(meanSlope[at] * light[at] + meanLevel[at], 0, 1);
    return clamp(guided, value - MOST_MOVED, value + MOST_MOVED);
  });
}
