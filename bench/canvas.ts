/*
 * Measures the gaps between frames while the picture rests, is zoomed, is moved and is levelled,
 * in this order in one window. The inner `measure` sends the events of one gesture and adds one
 * row. The steps between the rows set up the next gesture and stay outside the clock.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { p95Row, type Benchmark, type Row } from './measure';
import { atPointerPace, openWindow } from './open-window';

const EVENTS = 240;

/** The time between two frames of the window while the hand zooms, moves and levels the picture. */
export const canvas: Benchmark = {
  name: 'canvas',
  title: 'Moving the picture: time between frames',
  async measure() {
    const window = await openWindow();
    const rows: Row[] = [];
    try {
      const { x, y, width, height } = await window.find('.stack');
      const centre = [x + width / 2, y + height / 2] as const;
      const wheel = (deltaY: number) => window.mouse('mouseWheel', ...centre, { deltaX: 0, deltaY });
      // Lets the work of starting fade, so that the row at rest can serve as the measure for the
      // others.
      await pause(2000);
      const measure = async (what: string, act: (time: number) => Promise<unknown>) => {
        const values = await window.measureFrames(() => atPointerPace(EVENTS, act));
        rows.push(p95Row(what, values, 17));
      };

      await measure('at rest', () => pause(0));
      // The sign changes every 20π ≈ 63 counts of `time`, so the zoom swings instead of running to
      // one end.
      await measure('wheel zoom', (time) => wheel(Math.sin(time / 20) > 0 ? -40 : 40));

      for (let step = 0; step < 12; step++) await wheel(-100);
      await pause(1500);
      // The button goes down before the measuring and comes up after it, so the frames hold
      // movement alone.
      await window.mouse('mousePressed', ...centre);
      await pause(400);
      await measure('pan', (time) =>
        window.mouse(
          'mouseMoved',
          centre[0] + 200 * Math.sin(time / 15),
          centre[1] + 90 * Math.cos(time / 12),
        ),
      );
      await window.mouse('mouseReleased', ...centre);

      // Forty steps back against the twelve before the pan more than undo that zoom.
      for (let step = 0; step < 40; step++) await wheel(100);
      await window.evaluate(`document.querySelectorAll('[role=tab]').forEach((tab) => {
        if (tab.textContent.includes('裁剪旋转')) tab.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
      })`);
      const handle = await window.find('.crop-rotate');
      const grip = [handle.x + handle.width / 2, handle.y + handle.height / 2] as const;
      await window.mouse('mousePressed', ...grip);
      await measure('levelling', (time) =>
        window.mouse('mouseMoved', grip[0] + 30 * Math.sin(time / 20), grip[1]),
      );
      await window.mouse('mouseReleased', ...grip);
      return rows;
    } finally {
      await window.close();
    }
  },
};
