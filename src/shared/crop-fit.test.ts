/*
 * Checks that crops on a levelled photo take in none of the black corners beside it, whether they
 * are found afresh, levelled, moved, resized or brought over from another photo. Crops are shares
 * of the turned and levelled frame, so the tests map them back to the picture's pixels and measure
 * there. Most cases go through `margin`, which needs a geometry that already holds the crop. Where
 * a crop or geometry must be left alone, `toBe` asks for the very object that was given.
 */
import { expect, test } from 'vitest';
import { invert, mapPoint } from './affine-map';
import { displayedFrame } from './displayed-frame';
import {
  centeredCropForAspect,
  defaultGeometry,
  fixedRatioOf,
  rotatedDimensions,
  type AspectPresetId,
  type EditGeometry,
  type Rotation,
} from './editor-types';
import {
  cropForShape,
  largestCrop,
  levelledCrop,
  movedCrop,
  resizedCrop,
  withoutBlackCorners,
} from './crop-fit';
import type { Size } from './rect';

const photo: Size = { width: 6000, height: 4000 };
/**
 * Of the photo's ratio, but one of its pixels covers about 3.75 of the photo's, so a rounding
 * error here grows when the crop is used there.
 */
const preview: Size = { width: 1599, height: 1066 };

/** How far the frame's outermost pixels lie inside the picture, in pixels; negative where black shows. */
function margin(picture: Size, geometry: EditGeometry) {
  const frame = displayedFrame(picture, geometry);
  const [right, bottom] = [frame.width - 0.5, frame.height - 0.5];
  // The centres of the four corner pixels, hence the half pixels. A picture has straight edges and
  // no dents, so when these four lie inside it, the whole crop does.
  const corners = [
    { x: 0.5, y: 0.5 },
    { x: right, y: 0.5 },
    { x: 0.5, y: bottom },
    { x: right, y: bottom },
  ].map((corner) => mapPoint(invert(frame.fromPicture), corner));
  return Math.min(...corners.flatMap(({ x, y }) => [x, y, picture.width - x, picture.height - y]));
}

test('a levelled photo shows no black corner, little less than there is, and keeps its ratio', () => {
  for (const rotation of [0, 90, 180, 270] as Rotation[])
    for (const straightenDeg of [0.1, 3, -7.3, 45]) {
      const what = `${rotation}° and ${straightenDeg}°`;
      const geometry = { ...defaultGeometry(), rotation, straightenDeg };
      const level = withoutBlackCorners(photo, geometry);
      const { width, height } = displayedFrame(photo, level);
      expect(margin(photo, level), what).toBeGreaterThanOrEqual(0);
      // The upper bound catches a crop that avoids the corners by being needlessly small.
      expect(margin(photo, level), what).toBeLessThan(3);
      expect(width / height, what).toBeCloseTo(rotation % 180 ? 2 / 3 : 3 / 2, 3);
      // Shares found on the preview are laid on the full photo as they are; the pixel that
      // `levelledCrop` keeps free at the edges has to make up for the difference in size.
      const drawnOnPreview = { ...geometry, crop: largestCrop(preview, geometry) };
      expect(margin(photo, drawnOnPreview), `${what}, from the preview`).toBeGreaterThanOrEqual(0);
    }
  const level = defaultGeometry();
  expect(withoutBlackCorners(photo, level)).toBe(level);
});

test('a crop stays around its place and keeps its shape while the photo is levelled', () => {
  // The right-hand 4000 × 4000 pixels of the photo, with their middle at 4000, 2000. They touch
  // three edges, so any levelling must make them smaller.
  const square = { x: 1 / 3, y: 0, width: 2 / 3, height: 1 };
  const from: EditGeometry = { ...defaultGeometry(), crop: square };
  // Gives the crop's size in pixels and its middle on the picture itself, because shares of frames
  // that were levelled differently can't be compared.
  const pixels = (straightenDeg: number, crop = levelledCrop(photo, from, straightenDeg)) => {
    const frame = rotatedDimensions(photo.width, photo.height, 0, straightenDeg);
    const to = displayedFrame(photo, { ...from, straightenDeg, crop: null });
    const middle = {
      x: (crop.x + crop.width / 2) * frame.width,
      y: (crop.y + crop.height / 2) * frame.height,
    };
    return {
      width: crop.width * frame.width,
      height: crop.height * frame.height,
      middle: mapPoint(invert(to.fromPicture), middle),
    };
  };
  const { width, height, middle } = pixels(5);
  expect(width).toBeCloseTo(height);
  expect(width).toBeLessThan(4000);
  expect(middle).toEqual({ x: expect.closeTo(4000), y: expect.closeTo(2000) });
  // Without levelling no pixel is kept free at the edge, so the square keeps its full 4000.
  expect(pixels(0).width).toBeCloseTo(4000);

  // 600 × 400 pixels well away from the edges: the share stays 1 and nothing shrinks.
  const small = { ...from, crop: { x: 0.4, y: 0.4, width: 0.1, height: 0.1 } };
  expect(pixels(20, levelledCrop(photo, small, 20)).width, 'where there is room').toBeCloseTo(600);
  // The middle of this crop lies outside the picture. `levelledCrop` first brings it 2.5% of the
  // side inside; otherwise the room to the edge, and with it the width, would be negative.
  const beside = { ...from, straightenDeg: 20, crop: { x: 0, y: 0, width: 0.05, height: 0.05 } };
  expect(levelledCrop(photo, beside, 10).width, 'drawn in a black corner').toBeGreaterThan(0);
});

test('a crop that is moved stops at the edges of a levelled picture, as it does at those of any', () => {
  const level = { ...defaultGeometry(), straightenDeg: 5 };
  // The largest square already reaches the long edges of the picture to within a pixel, so a move
  // can only slide along them.
  const from = largestCrop(photo, level, 1);
  for (const [dx, dy] of [
    [0.1, 0],
    [-0.3, 0.05],
    [0.01, -0.01],
  ]) {
    const to = movedCrop(photo, level, from, { ...from, x: from.x + dx, y: from.y + dy });
    expect(margin(photo, { ...level, crop: to })).toBeGreaterThanOrEqual(0);
    // The product is positive for moves to either side, as long as the crop doesn't stand still or
    // turn back.
    expect((to.x - from.x) * dx, 'it goes with the hand').toBeGreaterThan(0);
  }
  // Starts hundreds of pixels beyond the edge, far more than the 18 (0.003 of 6000) that pass for
  // rounding, so the move is taken as it is.
  const enlarged = { x: 0, y: 0, width: 0.5, height: 0.5 };
  const moved = { ...enlarged, x: 0.01 };
  expect(movedCrop(photo, level, enlarged, moved), 'into the corner by hand').toBe(moved);
});

test('a corner that is pulled out of a levelled picture slides along its edges', () => {
  for (const rotation of [0, 90] as Rotation[])
    for (const straightenDeg of [-6, 0.6, 20]) {
      const level = { ...defaultGeometry(), rotation, straightenDeg };
      const { x, y, width, height } = largestCrop(photo, level, 1);
      // Half as wide and high as the largest square and in its middle, so there is room to grow on
      // all sides before an edge stops it.
      const small = { x: x + width / 4, y: y + height / 4, width: width / 2, height: height / 2 };
      for (const fixed of [0, 1].flatMap((across) => [0, 1].map((down) => ({ x: across, y: down }))))
        for (const [dx, dy] of [
          [1, 1],
          [1, 0],
          [0.2, 0.9],
        ])
          for (const keepsRatio of [false, true]) {
            const what = JSON.stringify({ rotation, straightenDeg, fixed, dx, dy, keepsRatio });
            // The side after a pull by this share of what is missing to the whole: 0.5 pulled by
            // 0.2 becomes 0.6, which is 1.2 times the small crop. With the ratio kept, both sides
            // simply double.
            const grown = (side: number, by: number) => side + by * (1 - side);
            const [wide, high] = keepsRatio ? [2, 2] : [grown(0.5, dx) / 0.5, grown(0.5, dy) / 0.5];
            const size = { width: wide * small.width, height: high * small.height };
            const corner = { x: small.x + fixed.x * small.width, y: small.y + fixed.y * small.height };
            // Built outwards from the fixed corner. Doubled, it ends a quarter of the largest
            // square's side beyond that square.
            const pulled = {
              x: corner.x - fixed.x * size.width,
              y: corner.y - fixed.y * size.height,
              ...size,
            };
            const crop = resizedCrop(photo, level, fixed, pulled, keepsRatio);
            expect(margin(photo, { ...level, crop }), what).toBeGreaterThanOrEqual(-0.5);
            // The small crop lay inside, so stopping at an edge must never leave less than there
            // was before the pull.
            expect(crop.width, what).toBeGreaterThanOrEqual(0.99 * small.width);
            expect(crop.x + fixed.x * crop.width, what).toBeCloseTo(corner.x);
            expect(crop.y + fixed.y * crop.height, what).toBeCloseTo(corner.y);
            if (keepsRatio) expect(crop.width / crop.height, what).toBeCloseTo(small.width / small.height);
          }
    }
  const level = { ...defaultGeometry(), straightenDeg: 5 };
  const inside = { x: 0.3, y: 0.3, width: 0.3, height: 0.3 };
  // Nothing is cut off here, but the sides are calculated anew, so they are compared as near
  // values and not as the same object.
  expect(Object.values(resizedCrop(photo, level, { x: 0, y: 0 }, inside, false))).toEqual(
    Object.values(inside).map((part) => expect.closeTo(part)),
  );
  const beside = { x: 0, y: 0, width: 0.5, height: 0.5 };
  expect(resizedCrop(photo, level, { x: 0, y: 0 }, beside, false), 'from an edge of before').toBe(beside);
});

test('a levelled crop that comes from another photo stays within this one', () => {
  const upright = { width: 3000, height: 4500 };
  for (const picture of [upright, { width: 6000, height: 3376 }])
    for (const aspectPreset of ['free', '1:1'] as const) {
      const level = { ...defaultGeometry(), straightenDeg: 6, aspectPreset };
      // A free crop has no ratio to restore, so 1.3 merely gives it a shape; only the final
      // levelling can pull it into the other photo.
      const crop = largestCrop(photo, level, fixedRatioOf(aspectPreset) ?? 1.3);
      const given = cropForShape(picture, { ...level, crop, fromOtherPhoto: true });
      expect(margin(picture, given)).toBeGreaterThanOrEqual(0);
      // The mark goes once the crop is fitted, so that it counts as this photo's own from then on.
      expect(given).not.toHaveProperty('fromOtherPhoto');
    }
  // Takes in the black corners, yet stays: without the mark `cropForShape` doesn't pull a crop
  // inside.
  const own = { ...defaultGeometry(), straightenDeg: 6, crop: { x: 0, y: 0, width: 1, height: 1 } };
  expect(cropForShape(photo, own), 'an edit of before').toBe(own);
});

// A preset turns only if it lay or stood as its photo did. 4:3 lies like the 3:2 photo and becomes
// 3:4; 9:16 stood upright on a lying photo and 1:1 does neither, so both keep their ratio.
test.each<[AspectPresetId, AspectPresetId]>([
  ['1:1', '1:1'],
  ['4:3', '3:4'],
  ['9:16', '9:16'],
])('a crop of %s from a photo that lies is one of %s on an upright one', (preset, there) => {
  const upright = { width: 3000, height: 4500 };
  const crop = centeredCropForAspect(photo.width, photo.height, fixedRatioOf(preset)!);
  const from: EditGeometry = { ...defaultGeometry(), aspectPreset: preset, crop };
  const fitted = cropForShape(upright, from);
  const largest = centeredCropForAspect(upright.width, upright.height, fixedRatioOf(there)!);
  expect(fitted.aspectPreset).toBe(there);
  expect(Object.values(fitted.crop!)).toEqual(Object.values(largest).map((part) => expect.closeTo(part, 4)));
  // The ratio and the crop's shares give away the shape of the photo it was made on: for 4:3, 4/3
  // × 1 / 0.889 = 1.5. The preview has that shape too, so nothing changes.
  expect(cropForShape(preview, from), 'the photo itself').toBe(from);
  expect(cropForShape(upright, fitted)).toBe(fitted);
});
