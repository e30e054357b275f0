/*
 * Drives the application's page over the DevTools protocol and measures a slider drag in it. The
 * drag finds the slider, installs its listeners in the page, sends mouse events from here at an
 * even pace, and at last reads the times that the page has gathered. Those times come from the
 * page's clock alone and the pace from this process's clock, so the two are never subtracted from
 * each other.
 */
import type { StartedApp } from '../tests/support/app';

/** Runs code in the application's page. */
export function pageOf(app: StartedApp) {
  async function evaluate<T>(expression: string): Promise<T> {
    // A throw in the page doesn't fail the call but comes back as exceptionDetails, so it is
    // thrown again here. Values return as copies, which rules out elements and functions.
    const { result, exceptionDetails } = await app.cdp<{
      result: { value: T };
      exceptionDetails?: { text: string; exception?: { description: string } };
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  /** Waits until the condition holds. */
  const until = (condition: string) =>
    evaluate<void>(`(async () => {
      while (!(${condition})) await new Promise((resolve) => setTimeout(resolve, 16));
    })()`);

  /** Clicks the button with this text as soon as it is there. */
  async function click(text: string) {
    const button = `[...document.querySelectorAll('button')].find((one) => one.textContent.includes('${text}'))`;
    // The search itself is the condition: it gives undefined until the button exists. The text
    // sits between single quotes in the script, so it must not contain one.
    await until(button);
    await evaluate(`${button}.click()`);
  }

  return { evaluate, until, click };
}

/**
 * At 60 moves a second, a drag of five seconds.
 */
const MOVES = 300;
const MOVE_MS = 1000 / 60;

export const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Drags the exposure slider; answers the times from the pointer's event to the end of the paint that answers it. */
export async function dragExposure(app: StartedApp): Promise<number[]> {
  const { evaluate, until } = pageOf(app);
  await until(`document.querySelector('[role=slider][aria-label^="曝光"]:not([aria-disabled=true])')`);
  const slider = await evaluate<{ x: number; y: number; width: number }>(`(() => {
    const slider = document.querySelector('[role=slider][aria-label^="曝光"]');
    slider.scrollIntoView({ block: 'center' });
    const { x, y, width, height } = slider.getBoundingClientRect();
    return { x, y: y + height / 2, width };
  })()`);
  // Each input-to-paint measure is matched with the latest move that a listener had seen when it
  // began, with 0.01 ms to spare for rounding. A move stamped 100 and seen at 103, with a measure
  // from 103 that lasts 9, gives 112 - 100 = 12 ms. Measures before the first move are left out.
  await evaluate(`(() => {
    window.moves = [];
    window.times = [];
    const note = (event) => window.moves.push({ at: event.timeStamp, seen: performance.now() });
    addEventListener('pointermove', note, true);
    addEventListener('pointerrawupdate', note, true);
    new PerformanceObserver((list) => {
      for (const { startTime, duration } of list.getEntriesByName('input-to-paint')) {
        const move = window.moves.findLast(({ seen }) => seen <= startTime + 0.01);
        if (move) window.times.push(startTime + duration - move.at);
      }
    }).observe({ type: 'measure' });
  })()`);

  const mouse = (type: string, x: number) =>
    app.cdp('Input.dispatchMouseEvent', {
      type,
      x: slider.x + x * slider.width,
      y: slider.y,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
    });
  await mouse('mousePressed', 0.5);
  const start = performance.now();
  for (let move = 0; move < MOVES; move++) {
    // Counted from the start of the drag and not from the last move, so one late event doesn't
    // delay the rest: move 60 is due at 1000 ms.
    const wait = start + move * MOVE_MS - performance.now();
    if (wait > 0) await rest(wait);
    // Swings between 10% and 90% of the slider's width, so it never reaches an end where the value
    // would stop changing.
    await mouse('mouseMoved', 0.5 + 0.4 * Math.sin(move / 20));
  }
  await mouse('mouseReleased', 0.5);
  // The observer hears of the last paints a little later.
  await rest(200);
  return evaluate('window.times');
}
