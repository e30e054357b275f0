/*
 * Checks the preview geometry with worked numbers: fitting, the layout of two panes, wheel zoom,
 * and finding the same point of the picture again after a change. The functions are pure, so plain
 * sizes and offsets stand in for elements.
 */
import { expect, test } from 'vitest';
import {
  anchoredScrollPosition,
  computeSideBySideFitSize,
  computeSideBySidePanLayout,
  computeWheelZoomPercent,
  containedSize,
  pickSideBySideAnchorSide,
  readViewportImageCenter,
  remapViewportCenter,
  scrollForViewportImageCenter,
} from './compare-viewport';

const size = (width: number, height: number) => ({ width, height });
const view = (scrollLeft: number, scrollTop: number, clientWidth: number, clientHeight: number) => ({
  scrollLeft,
  scrollTop,
  clientWidth,
  clientHeight,
});

test('a picture is fitted whole and never enlarged', () => {
  // The height decides: 700 / 1280 = 0.546875, and 1920 times that is 1050.
  expect(containedSize(size(1920, 1280), size(1200, 700))).toEqual(size(1050, 700));
  expect(containedSize(size(1920, 1280), size(2400, 1600))).toEqual(size(1920, 1280));
  // A tenth of 3 rounds to 0 and is raised to 1, so that the picture never vanishes.
  expect(containedSize(size(9000, 3), size(900, 600))).toEqual(size(900, 1));
  // A viewport without a size, as before layout, leaves the source size as it is.
  expect(containedSize(size(1200, 800), size(0, 0))).toEqual(size(1200, 800));
  // Each pane has half the stage, 500 by 600, so the width sets the scale.
  expect(computeSideBySideFitSize(size(1200, 800), size(1000, 600))).toEqual(size(500, 333));
});

test('side by side, each point of the picture can reach the middle of its pane', () => {
  expect(computeSideBySidePanLayout(size(700, 320), size(400, 500), 'custom')).toEqual({
    surfaceSize: size(1100, 820),
    contentOrigin: { x: 200, y: 250 },
    centeredScroll: { left: 350, top: 160 },
    maxScroll: { left: 700, top: 320 },
  });
  const fitted = computeSideBySidePanLayout(size(300, 200), size(400, 500), 'fit');
  expect(fitted).toMatchObject({ surfaceSize: size(400, 500), contentOrigin: { x: 50, y: 150 } });
});

test('the wheel zooms the pane under the pointer, from the size on screen', () => {
  const touching = [
    { left: 0, right: 500 },
    { left: 500, right: 1000 },
  ] as const;
  // 500 lies in both spans; the left one is asked first.
  expect([180, 500, 820].map((x) => pickSideBySideAnchorSide(x, ...touching))).toEqual([
    'left',
    'left',
    'right',
  ]);
  // In the gap the nearer middle wins: 249 to the right one at 760, 261 to the left one at 250.
  expect(pickSideBySideAnchorSide(511, { left: 0, right: 500 }, { left: 520, right: 1000 })).toBe('right');

  const wheel = (zoomMode: 'fit' | 'custom', zoomPercent: number, displayScale: number, deltaY: number) =>
    computeWheelZoomPercent({ zoomMode, zoomPercent, displayScale, deltaY });
  // 100 pixels would give 15 percent, capped at 12, on top of the 25 percent on screen.
  expect(wheel('fit', 100, 0.25, -100)).toBe(37);
  // A scale of 0 can't be used, so the step starts from `zoomPercent`.
  expect(wheel('fit', 100, 0, -100)).toBe(112);
  // Outside "fit" the scale on screen has no say: 200 - 40 × 0.15 = 194.
  expect(wheel('custom', 200, 0.25, 40)).toBe(194);
  expect(wheel('custom', 395, 4, -100)).toBe(400);
  expect(wheel('custom', 15, 0.15, 100)).toBe(10);
});

test('the same point of the picture is found again after zooming, resizing and comparing', () => {
  // The anchor was drawn 72 too far right and 59 too low, so the scroll grows by as much.
  expect(
    anchoredScrollPosition({
      current: { left: 140, top: 90 },
      pointerClient: { x: 310, y: 260 },
      renderedAnchorClient: { x: 382, y: 319 },
    }),
  ).toEqual({ left: 212, top: 149 });

  const center = readViewportImageCenter(view(300, 100, 600, 400), size(1200, 800), 'standard');
  // The middle lies at 300 + 600 / 2 = 600 of 1200, and at 100 + 400 / 2 = 300 of 800.
  expect(center).toEqual({ x: 0.5, y: 0.375 });
  const pane = size(300, 400);
  const scroll = scrollForViewportImageCenter(center, size(1200, 800), pane, 'center-gutter');
  expect(scroll).toEqual({ left: 600, top: 300 });
  const back = readViewportImageCenter(view(600, 300, 300, 400), size(1200, 800), 'center-gutter');
  expect(back).toEqual(center);

  // The middle is at 700, 400; half the new viewport taken off gives 500 and 100.
  expect(remapViewportCenter(view(300, 100, 800, 600), size(1600, 1200), size(400, 600))).toEqual({
    left: 500,
    top: 100,
  });
  // NaN becomes the middle, 500 - 200 = 300; the top would be 100 - 150 and stops at 0.
  const broken = { x: NaN, y: 0.2 };
  expect(scrollForViewportImageCenter(broken, size(1000, 500), size(400, 300), 'standard')).toEqual({
    left: 300,
    top: 0,
  });
});
