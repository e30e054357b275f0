/*
 * Measures how fast the gallery tab opens and how evenly it scrolls, in a real window with 30,000
 * photos. openPage presses a tab inside the page and, for the gallery, waits first for a cell and
 * one more frame, then until the pictures of the cells in view have loaded. The openings alternate
 * with the other tab; after them the gallery stays open for the frame measurements at rest, at a
 * slow wheel and at a fast one.
 */
import { link } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { p95Row, type Benchmark } from './measure';
import { atPointerPace, openWindow } from './open-window';
import { photograph } from './photograph';

const PHOTOS = 30_000;
const OPENINGS = 7;
const WHEEL_EVENTS = 600;

async function makePhotos(folder: string) {
  const first = join(folder, 'IMG_0.jpg');
  await photograph(1200, 800).jpeg().toFile(first);
  const others = Array.from({ length: PHOTOS - 1 }, (_, i) => join(folder, `IMG_${i + 1}.jpg`));
  // All names lead to the data of one small JPEG, so the folder takes little space and little time
  // to make.
  for (const path of others) await link(first, path);
  return [first, ...others];
}

/** The gallery of a project of 30,000 photos: its first row, and the frames while the wheel turns. */
export const gallery: Benchmark = {
  name: 'gallery',
  title: 'Gallery of 30,000 photos',
  async measure() {
    const window = await openWindow(makePhotos);
    /** Answers when the first cells were painted, and when all in view had their thumbnail. */
    const openPage = (name: string) =>
      window.evaluate<{ painted: number; complete: number }>(`(async () => {
        const frame = () => new Promise(requestAnimationFrame);
        const tab = [...document.querySelectorAll('[role=tab]')].find((t) => t.textContent === '${name}');
        const start = performance.now();
        tab.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
        if ('${name}' !== '图库') return;
        while (!document.querySelector('.gallery [role=option]')) await frame();
        await frame();
        const painted = performance.now() - start;
        const isShown = (cell) => cell.getBoundingClientRect().top < innerHeight;
        const hasPicture = (cell) => cell.querySelector('img')?.naturalWidth > 0;
        while (![...document.querySelectorAll('.gallery [role=option]')].filter(isShown).every(hasPicture)) {
          await frame();
        }
        return { painted, complete: performance.now() - start };
      })()`);
    try {
      await window.find('.retouch');
      // Leaves time for the work that follows the opening of the project, which would otherwise
      // fall into the first round.
      await pause(5000);
      const openings = [];
      // Going back to the other tab makes the next click a real opening. That call answers
      // nothing, since the script ends after the press for a name other than the gallery's.
      for (let round = 0; round < OPENINGS; round++) {
        openings.push(await openPage('图库'));
        await pause(1000);
        await openPage('精修');
        await pause(1000);
      }
      // The last round left the gallery, so it is opened once more, and this time isn't recorded.
      await openPage('图库');
      const grid = await window.find('.gallery [role=listbox]');
      const centre = [grid.x + grid.width / 2, grid.y + grid.height / 2] as const;
      // Frames are counted for as long as the 600 wheel events take, with the pointer at the
      // centre of the grid.
      const scroll = (deltaY: number) =>
        window.measureFrames(() =>
          atPointerPace(WHEEL_EVENTS, () => window.mouse('mouseWheel', ...centre, { deltaX: 0, deltaY })),
        );
      // Shows what the machine does without scrolling, for comparison, and therefore has no goal.
      const rest = await window.measureFrames(() => pause(5000));
      const slow = await scroll(30);
      // Goes on from where the slow run ended. 600 events of 30 ask for 18,000 pixels, 600 of 400
      // for 240,000.
      const fast = await scroll(400);
      // Each scrolling run gives two rows from the same values. A few long stalls can vanish from
      // the 95th percentile, so the longest frame has a goal of its own.
      return [
        {
          what: 'click: first painted row',
          unit: 'ms',
          values: openings.map(({ painted }) => painted),
          goal: { at: 'median', value: 100 },
        },
        {
          what: 'click: all thumbnails in view',
          unit: 'ms',
          values: openings.map(({ complete }) => complete),
        },
        { what: 'at rest: time between frames', unit: 'ms', values: rest },
        ...[
          { what: 'scrolling row by row: time between frames', values: slow },
          { what: 'rushing through: time between frames', values: fast },
        ].flatMap((row) => [
          p95Row(row.what, row.values, 17),
          {
            ...row,
            what: `${row.what}, longest`,
            unit: 'ms' as const,
            goal: { at: 'max' as const, value: 50 },
          },
        ]),
      ];
    } finally {
      await window.close();
    }
  },
};
