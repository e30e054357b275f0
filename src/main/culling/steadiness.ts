import { clamp } from '#shared/clamp';
import type { NormRect } from '#shared/face-geom';
import type { Samples } from '../editor/decode/photo-codec';
import { sharpestParts, type Tiled } from './tiles';

/** Half a circle: a shake to the left is one to the right as well. */
const DIRECTIONS = Array.from({ length: 8 }, (_, index) => (Math.PI * index) / 8);
/** In pixels: along the line of a shake, little changes over the first distance, and as much as ever over the second. */
const NEAR = 4;
const FAR = 16;
/** Every third pixel of every third row is enough. */
const STEP = 3;
/** What the least of the shares says, against the most: a photo out of focus has little in all directions. */
const SMEARED = 0.05;
const STILL = 0.1;
/** Across fine stripes it is more than this, however still the photo was held. */
const STRIPED = 0.5;

/** 1 for a photo that was held still, 0 for one that is smeared along a line: across it, it looks as sharp as ever. */
export function steadinessOf(photo: Samples & Tiled): number {
  const parts = sharpestParts(photo).map(({ part }) => part);
  const shares = DIRECTIONS.map((angle) => {
    const [near, far] = [NEAR, FAR].map((distance) =>
      parts.reduce(
        (sum, part) => sum + changesIn(photo, part, distance * Math.cos(angle), distance * Math.sin(angle)),
        0,
      ),
    );
    return far > 0 ? near / far : 1;
  });
  const least = Math.min(...shares);
  const most = Math.min(STRIPED, Math.max(...shares));
  return clamp(((least * least) / most - SMEARED) / (STILL - SMEARED), 0, 1);
}

/** All squared steps of brightness between pixels that lie so far from each other. */
function changesIn(
  { samples, width, height }: Samples,
  part: NormRect,
  across: number,
  down: number,
): number {
  const [dx, dy] = [Math.round(across), Math.round(down)];
  const light = (at: number) => samples[at] + 2 * samples[at + 1] + samples[at + 2];
  const left = Math.max(Math.floor(part.left * width), -dx);
  const right = Math.min(Math.floor(part.right * width), width - dx);
  const bottom = Math.min(Math.floor(part.bottom * height), height - dy);
  let sum = 0;
  for (let y = Math.floor(part.top * height); y < bottom; y += STEP) {
    for (let x = left; x < right; x += STEP) {
      const at = 3 * (y * width + x);
      sum += (light(at + 3 * (dy * width + dx)) - light(at)) ** 2;
    }
  }
  return sum;
}
