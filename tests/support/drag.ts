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

/** Too quick to take hold of anything, on a busy machine too: nothing waits for an answer between press and release. */
export async function flick(page: Page, from: Point, to: Point) {
  await page.mouse.move(from.x, from.y);
  const session = await page.context().newCDPSession(page);
  const events = [
    { type: 'mousePressed', buttons: 1, ...from },
    { type: 'mouseMoved', buttons: 1, ...to },
    { type: 'mouseReleased', buttons: 0, ...to },
  ] as const;
  await Promise.all(
    events.map((event) =>
      session.send('Input.dispatchMouseEvent', { button: 'left', clickCount: 1, ...event }),
    ),
  );
  await session.detach();
}

/** Leaves the button down. */
export async function pressAndMove(page: Page, from: Point, to: Point, { rest = false } = {}) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // The page's own clock: on a busy machine, its timers are late.
  if (rest) await page.evaluate((ms) => new Promise((resolve) => setTimeout(resolve, ms)), REST_MS);
  await page.mouse.move(to.x, to.y, { steps: 8 });
}
