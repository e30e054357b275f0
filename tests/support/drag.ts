import type { Page } from 'playwright-core';

interface Point {
  x: number;
  y: number;
}

/** Longer than any press has to rest before it takes hold of something. */
const REST_MS = 400;

/** From place to place, with a rest after the press or without. */
export async function drag(page: Page, from: Point, to: Point, { rest = false } = {}) {
  await pressAndMove(page, from, to, { rest });
  await page.mouse.up();
}

/** Leaves the button down. */
export async function pressAndMove(page: Page, from: Point, to: Point, { rest = false } = {}) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // The page's own clock: on a busy machine, its timers are late.
  if (rest) await page.evaluate((ms) => new Promise((resolve) => setTimeout(resolve, ms)), REST_MS);
  await page.mouse.move(to.x, to.y, { steps: 8 });
}
