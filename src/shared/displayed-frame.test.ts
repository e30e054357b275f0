/*
 * Checks the map from picture to frame against sizes, pixels and points worked out independently
 * of it. A small bilinear renderer reads numbered pixels through the inverse map, so that a shift
 * or a wrong turn shows up as a wrong number. The same grid of turns, straightening angles and
 * crops serves the round trip, the drag frames and the tiles, which must all agree with the full
 * frame.
 */
import { describe, expect, test } from 'vitest';
import { compose, invert, mapPoint, mapRect, translation, type AffineMap } from './affine-map';
import { displayedFrame, pictureToFrame, touchedPixels, UNIT, type DisplayedFrame } from './displayed-frame';
import {
  ASPECT_PRESETS,
  centeredCropForAspect,
  defaultGeometry,
  rotatedDimensions,
  type EditGeometry,
  type Rotation,
} from './editor-types';
import type { Rect, Size } from './rect';

const rotations: Rotation[] = [0, 90, 180, 270];

function geometry(rotation: Rotation, straightenDeg = 0, crop: number[] | null = null): EditGeometry {
  // A null crop stays null in the result; the defaults here only keep the destructuring valid.
  const [x = 0, y = 0, width = 1, height = 1] = crop ?? [];
  return { ...defaultGeometry(), rotation, straightenDeg, crop: crop && { x, y, width, height } };
}

/**
 * Four turns, four angles and three crops make 48 geometries, and with the two sizes below 96
 * frames.
 */
const geometries = rotations.flatMap((rotation) =>
  [0, 0.1, -7.3, 45].flatMap((deg) =>
    [null, [0.1234, 0.2, 0.61, 0.5], [0.5, 0.5, 0.5, 0.5]].map((crop) => geometry(rotation, deg, crop)),
  ),
);
const sizes: Size[] = [
  { width: 1920, height: 1280 },
  { width: 853, height: 1279 },
];
const everyFrame = sizes.flatMap((size) => geometries.map((g) => ({ g, frame: displayedFrame(size, g) })));

/** Each pixel's value is its number, so that none can be taken for another. */
const numbered = ({ width, height }: Size) => Float64Array.from({ length: width * height }, (_, i) => i);

/** Reads the picture between its pixel centres; black outside. `toPicture` starts at the output's pixels. */
function render(pixels: Float64Array, picture: Size, output: Size, toPicture: AffineMap): number[] {
  const at = (x: number, y: number) =>
    pixels[
      Math.min(picture.height - 1, Math.max(0, y)) * picture.width +
        Math.min(picture.width - 1, Math.max(0, x))
    ];
  return Array.from({ length: output.width * output.height }, (_, i) => {
    const centre = { x: (i % output.width) + 0.5, y: Math.floor(i / output.width) + 0.5 };
    const { x, y } = mapPoint(toPicture, centre);
    // Only points beyond the picture's edge are black. Within the outer half pixel, `at` repeats
    // the edge pixel instead of blending towards black.
    if (x < 0 || y < 0 || x > picture.width || y > picture.height) return 0;
    // Pixel centres lie at halves, hence the 0.5: x = 3.5 gives left 3 and u 0, which is pixel 3
    // unblended, while x = 4 gives u 0.5, half each of pixels 3 and 4.
    const [left, top] = [Math.floor(x - 0.5), Math.floor(y - 0.5)];
    const [u, v] = [x - 0.5 - left, y - 0.5 - top];
    return (
      (at(left, top) * (1 - u) + at(left + 1, top) * u) * (1 - v) +
      (at(left, top + 1) * (1 - u) + at(left + 1, top + 1) * u) * v
    );
  });
}

function expectClose(actual: ArrayLike<number>, expected: ArrayLike<number>, tolerance: number) {
  expect(actual.length).toBe(expected.length);
  let worst = 0;
  // A missing or NaN value makes `worst` NaN, and the comparison below then fails as it should.
  for (let i = 0; i < expected.length; i++) worst = Math.max(worst, Math.abs(actual[i] - expected[i]));
  expect(worst).toBeLessThanOrEqual(tolerance);
}

describe('the displayed frame', () => {
  // The crop cases follow the rounding and clamping. Half of 5 is 2.5, which rounds to 3, so the
  // crop starts at 3 and only 2 pixels remain. A crop wholly outside still keeps one pixel at the
  // edge.
  test.each<[string, number[], EditGeometry, number[]]>([
    ['untouched', [800, 600], geometry(0), [800, 600]],
    ['turned and cropped', [800, 600], geometry(90, 0, [0.5, 0, 0.5, 0.5]), [300, 400]],
    ['straightened', [100, 100], geometry(0, 15), [123, 123]],
    ['straightened the other way', [64, 64], geometry(0, -8), [73, 73]],
    ['straightened and cropped', [1920, 1280], geometry(0, 10, [0.1, 0.1, 0.8, 0.8]), [1691, 1275]],
    ['halves of an odd size', [5, 5], geometry(0, 0, [0.5, 0.5, 0.5, 0.5]), [2, 2]],
    ['a crop past the edge', [4, 4], geometry(0, 0, [0.9, 0.9, 0.5, 0.5]), [1, 1]],
    ['a crop outside', [40, 30], geometry(0, 0, [1.5, -2, 0.5, 0.01]), [1, 1]],
  ])('%s', (_, [width, height], g, size) => {
    const frame = displayedFrame({ width: width, height: height }, g);
    expect([frame.width, frame.height]).toEqual(size);
  });

  test('quarter turns and crops copy pixels exactly', () => {
    const [w, h] = [7, 5];
    const pixels = numbered({ width: w, height: h });
    // The picture's pixel that each pixel of the turned frame shows.
    const turned: Record<Rotation, (x: number, y: number) => number> = {
      // Written out by hand, without the map under test. At 90 the frame's top-left pixel shows
      // the picture's bottom-left one: (5 - 1 - 0) * 7 + 0 = 28.
      0: (x, y) => y * w + x,
      90: (x, y) => (h - 1 - x) * w + y,
      180: (x, y) => (h - 1 - y) * w + (w - 1 - x),
      270: (x, y) => x * w + (w - 1 - y),
    };
    for (const rotation of rotations) {
      const frame = displayedFrame({ width: w, height: h }, geometry(rotation, 0, [0.2, 0.4, 0.6, 0.4]));
      // The crop is taken from the turned frame, 5 by 7 for a quarter turn: 0.4 * 7 = 2.8 gives
      // top 3, and 0.6 * 5 gives width 3. Unturned, 0.2 * 7 = 1.4 gives left 1 and 0.6 * 7 = 4.2
      // gives width 4.
      const [left, top, width, height] = rotation % 180 ? [1, 3, 3, 3] : [1, 2, 4, 2];
      const byHand = Array.from({ length: width * height }, (_, i) =>
        turned[rotation](left + (i % width), top + Math.floor(i / width)),
      );
      expect(render(pixels, frame.picture, frame, invert(frame.fromPicture))).toEqual(byHand);
    }
  });

  test('straightening turns clockwise about the centre', () => {
    const frame = displayedFrame({ width: 400, height: 300 }, geometry(90, 10));
    expect([frame.width, frame.height]).toEqual([365, 447]);
    const centre = mapPoint(frame.fromPicture, { x: 200, y: 150 });
    const right = mapPoint(frame.fromPicture, { x: 300, y: 150 });
    expect(centre.x).toBeCloseTo(182.5);
    expect(centre.y).toBeCloseTo(223.5);
    // As y grows downwards, a positive angle is clockwise; the quarter turn and the straightening
    // add up to 100 degrees.
    expect((Math.atan2(right.y - centre.y, right.x - centre.x) * 180) / Math.PI).toBeCloseTo(100);
  });

  test('a ratio chosen on a small preview is true on the photo itself', () => {
    // The two shapes differ slightly because the preview's sides are rounded. A full-height square
    // of 684 preview pixels would be 684 / 1024 * 6016, about 4019 wide, on a photo 4016 high.
    const [preview, photo] = [
      { width: 1024, height: 684 },
      { width: 6016, height: 4016 },
    ];
    for (const straightenDeg of [0, 3.7, -20]) {
      for (const { id, ratio } of ASPECT_PRESETS) {
        if (!ratio) continue;
        const { width, height } = rotatedDimensions(preview.width, preview.height, 0, straightenDeg);
        const crop = centeredCropForAspect(width, height, ratio);
        const frame = displayedFrame(photo, { rotation: 0, straightenDeg, crop, aspectPreset: id });
        // Only one side is corrected, and it is rounded to a whole pixel. Half a pixel of height
        // counts as ratio / 2 in width, so 16:9 can be up to 0.89 off.
        expect(Math.abs(frame.width - frame.height * ratio), `${id} at ${straightenDeg}°`).toBeLessThan(1);
        if (ratio === 1) expect(frame.width).toBe(frame.height);
      }
    }
    // Here the crop is 6016 by 2410, far from square, so the preset must not reshape it.
    const fromUpright = { ...geometry(0, 0, [0, 0.2, 1, 0.6]), aspectPreset: '1:1' as const };
    expect(displayedFrame(photo, fromUpright).height).toBe(Math.round(0.6 * 4016));
  });

  test('the way back returns every point', () => {
    for (const { frame } of everyFrame) {
      const point = { x: 12.5, y: frame.picture.height - 3 };
      const back = mapPoint(invert(frame.fromPicture), mapPoint(frame.fromPicture, point));
      expect(Math.hypot(back.x - point.x, back.y - point.y)).toBeLessThan(1e-9);
    }
  });
});

describe('other sizes of the same picture', () => {
  test('a drag frame shows every point where the full frame has it', () => {
    for (const { g, frame } of everyFrame) {
      const scale = 640 / Math.max(frame.picture.width, frame.picture.height);
      // Rounding alters the proportions a little: 1920 by 1280 becomes 640 by 427. The map
      // therefore has to scale each axis by itself.
      const drag = {
        width: Math.round(frame.picture.width * scale),
        height: Math.round(frame.picture.height * scale),
      };
      const canvas = displayedFrame(drag, g);
      const full = mapPoint(pictureToFrame(frame, UNIT, UNIT), { x: 0.3, y: 0.8 });
      const onDrag = { x: 0.3 * drag.width, y: 0.8 * drag.height };
      const small = mapPoint(pictureToFrame(frame, drag, canvas), onDrag);
      // Compared as fractions, since the canvas and the full frame differ in size.
      expect(small.x / canvas.width).toBeCloseTo(full.x, 10);
      expect(small.y / canvas.height).toBeCloseTo(full.y, 10);
    }
  });

  test('a pointer on the canvas box finds its place in the picture', () => {
    const box = { width: 500, height: 750 };
    const toPicture = (g: EditGeometry, x: number, y: number) =>
      mapPoint(invert(pictureToFrame(displayedFrame(sizes[0], g), UNIT, box)), { x, y });
    // The turned frame is 1280 by 1920, the same shape as the box. Its top-left corner is the
    // picture's bottom-left.
    expect(toPicture(geometry(90), 0, 0)).toEqual({ x: 0, y: 1 });
    // The middle of this crop is at (0.75, 0.25) of the turned frame, and the turn back gives (y,
    // 1 - x) = (0.25, 0.25).
    const cropped = toPicture(geometry(90, 0, [0.5, 0, 0.5, 0.5]), 250, 375);
    expect(cropped.x).toBeCloseTo(0.25);
    expect(cropped.y).toBeCloseTo(0.25);
  });
});

describe('tiles', () => {
  // Goes from the tile back into the picture, then out to whole pixels within its edges.
  const patchFor = (frame: DisplayedFrame, tile: Rect) =>
    touchedPixels(mapRect(invert(frame.fromPicture), tile), frame.picture);
  const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });

  // In the last case the tile lies in a black corner above the thin strip. Its x range, about
  // 192.9 to 204.2, gives 13 columns; its y range is wholly negative, so one row is kept.
  test.each<[string, number[], EditGeometry, Rect, Rect]>([
    ['a crop', [1000, 800], geometry(0, 0, [0.25, 0.1, 0.5, 0.5]), rect(0, 0, 10, 8), rect(250, 80, 10, 8)],
    ['a turn', [100, 50], geometry(90), rect(0, 0, 10, 10), rect(0, 40, 10, 10)],
    ['a turn off the corner', [80, 48], geometry(90), rect(8, 6, 20, 16), rect(6, 20, 16, 20)],
    ['a half turn', [80, 48], geometry(180), rect(0, 0, 80, 8), rect(0, 40, 80, 8)],
    ['an uncovered corner', [400, 10], geometry(0, 45), rect(280, 0, 8, 8), rect(192, 0, 13, 1)],
  ])('the pixels read under %s', (_, [width, height], g, tile, patch) => {
    expect(patchFor(displayedFrame({ width: width, height: height }, g), tile)).toEqual(patch);
  });

  test('a tile rendered from its patch equals that part of the whole frame', () => {
    const picture = { width: 64, height: 48 };
    const pixels = numbered(picture);
    for (const g of geometries) {
      const frame = displayedFrame(picture, g);
      const whole = render(pixels, picture, frame, invert(frame.fromPicture));
      // Has to fit into the smallest frame of the grid, whose shorter side is 24; it ends at 19
      // both ways.
      const tile = rect(5, 9, 14, 10);
      const patch = patchFor(frame, tile);
      const patchPixels = Float64Array.from(
        { length: patch.width * patch.height },
        (_, i) =>
          pixels[(patch.y + Math.floor(i / patch.width)) * picture.width + patch.x + (i % patch.width)],
      );
      // The steps apply in order: tile to frame, frame to picture, picture to patch. Both shifts
      // are needed because `render` counts from the corner of whatever it is given.
      const tileToPatch = compose(
        translation(tile.x, tile.y),
        invert(frame.fromPicture),
        translation(-patch.x, -patch.y),
      );
      const part = Array.from(
        { length: tile.width * tile.height },
        (_, i) => whole[(tile.y + Math.floor(i / tile.width)) * frame.width + tile.x + (i % tile.width)],
      );
      // The patch needs no margin: sample centres lie at least half a pixel inside the tile's
      // mapped bounds, and blending reaches no further. The tolerance covers rounding of
      // coordinates, multiplied by pixel values of up to 3071.
      expectClose(render(patchPixels, patch, tile, tileToPatch), part, 1e-6);
    }
  });
});
