/*
 * Measures how long the canvas takes to answer the pointer on the exposure slider: after the
 * start, with all panels open and under a replaced sky. `watchInput` notes pointer events in the
 * page and matches them with the `input-to-paint` measures recorded there; `dragExposure` makes
 * the movement and fetches the times. Other benchmarks call `dragExposure` while their window is
 * busy.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { p95Row, type Benchmark } from './measure';
import { atPointerPace, openWindow, type Window } from './open-window';
import { takeLandscape } from './photograph';

const MOVES = 300;

/** From the pointer's event to the end of the canvas paint that answers it, in the real window. */
export const drag: Benchmark = {
  name: 'drag',
  title: 'Dragging a slider: input to paint',
  async measure() {
    const window = await openWindow();
    try {
      const first = await dragExposure(window);
      await window.evaluate(
        `document.querySelectorAll('.accordion [aria-expanded=false]').forEach((b) => b.click())`,
      );
      const withAll = await dragExposure(window);
      return [
        p95Row('right after the start', first, 17),
        p95Row('with every panel open', withAll, 20),
        p95Row('on a photo with a new sky', await dragUnderNewSky(), 20),
      ];
    } finally {
      await window.close();
    }
  },
};

async function dragUnderNewSky(): Promise<number[]> {
  const window = await openWindow(takeLandscape);
  try {
    await window.findSlider('曝光');
    // Leaves the store in `window.editor`, so the scripts after this can simply say `editor`.
    await window.evaluate(`(() => {
      const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
      window.editor = $pinia._s.get('editor');
      editor.setImageBeautifyField('skyReplacePreset', 'sunset');
    })()`);
    await window.until('return editor.newSky && editor.isResting;');
    // Without its sky the photo would be an ordinary one and the row would say nothing.
    if (await window.evaluate('editor.newSky.failed')) throw new Error('No sky');
    return await dragExposure(window);
  } finally {
    await window.close();
  }
}

export async function dragExposure(window: Window): Promise<number[]> {
  const { x, y, width, height } = await window.findSlider('曝光');
  // Must come before the press. It empties `times`, so a second drag in the same window starts
  // afresh, but adds its listeners once. A move stamped 100 and seen at 103, with a measure from
  // 103 lasting 9, counts 103 + 9 − 100 = 12 ms, so the wait before the handler is included.
  await watchInput(window);
  // Turns a share of the slider into a point. The moves span 0.5 ± 0.4, which stays inside it:
  // from 120 to 280 for one 200 wide at 100.
  const at = (share: number) => [x + share * width, y + height / 2] as const;
  await window.mouse('mousePressed', ...at(0.5));
  await atPointerPace(MOVES, (move) => window.mouse('mouseMoved', ...at(0.5 + 0.4 * Math.sin(move / 20))));
  await window.mouse('mouseReleased', ...at(0.5));
  // Paints and the observer's reports come after the events, so the last ones need a moment before
  // `times` is read.
  await pause(200);
  return window.evaluate<number[]>('window.times');
}

/** From now on, `times` in the window holds how long each move of the pointer took to its paint. */
export const watchInput = (window: Window) =>
  window.evaluate(`(() => {
    window.times = [];
    if (window.moves) return;
    window.moves = [];
    const note = (event) => window.moves.push({ at: event.timeStamp, seen: performance.now() });
    addEventListener('pointerdown', note, true);
    addEventListener('pointermove', note, true);
    addEventListener('pointerrawupdate', note, true);
    new PerformanceObserver((list) => {
      for (const { startTime, duration } of list.getEntriesByName('input-to-paint')) {
        const move = window.moves.findLast(({ seen }) => seen <= startTime + 0.01);
        if (move) window.times.push(startTime + duration - move.at);
      }
    }).observe({ type: 'measure' });
  })()`);
