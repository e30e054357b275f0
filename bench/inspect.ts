/*
 * Times how long a sharp piece of a photo takes from the page's request to its paint on the
 * inspect canvas. watchPieces hooks into both ends inside the page and answers a function that
 * performs an act and waits for the piece it causes. lookAround uses it at 125 % for new regions,
 * edited ones and ones just beside the last, then measures a slider while a region is being made.
 * This is done for a photo stored upright and one stored lying, each in its own window, and
 * fillLargeScreen adds a large dense screen at 100 %.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { watchInput } from './drag';
import { medianRow, p95Row, type Benchmark, type Row } from './measure';
import { atPointerPace, openWindow, type Window } from './open-window';
import { photograph, takePortraits } from './photograph';

const PLACES = 15;
const MOVES = 20;
const SCREENS = 5;
const PATIENCE_MS = 60_000;
/** Until tiles beside the view are made as well. */
const REST_MS = 1500;

/** From the page's request to the end of the canvas paint that answers it, on 24 megapixels at 125 %. */
export const inspect: Benchmark = {
  name: 'inspect',
  title: 'Looking closely at a photo: request to paint',
  async measure() {
    const rows: Row[] = [];
    // Orientation 6 means that the stored picture has to be turned by a quarter: 6000 × 4000
    // stored is shown 4000 wide and 6000 high.
    for (const [photo, orientation] of [
      ['stored upright', 1],
      ['stored lying', 6],
    ] as const) {
      const window = await openWindow((folder) => takePhoto(folder, orientation));
      try {
        rows.push(...(await lookAround(window, photo)));
      } finally {
        await window.close();
      }
    }
    rows.push(await fillLargeScreen());
    return rows;
  },
};

async function takePhoto(folder: string, orientation: number) {
  const photo = join(folder, 'a.jpg');
  await photograph(6000, 4000).jpeg({ quality: 92 }).withMetadata({ orientation }).toFile(photo);
  return [photo];
}

/** Answers what measures how long the piece takes that the page asks for once something has happened. */
async function watchPieces({ evaluate }: Window) {
  // Must run once per window and before the first act. askedAt is overwritten by each request, so
  // a piece is timed from the latest one before its paint. Canvases other than the inspect one
  // paint as before but don't count.
  await evaluate(`(() => {
    const { gradeInspectViewport } = api.editor;
    api.editor.gradeInspectViewport = (request) => {
      window.askedAt = performance.now();
      window.onAsk?.();
      return gradeInspectViewport(request);
    };
    const { putImageData } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.putImageData = function (...image) {
      putImageData.apply(this, image);
      if (this.canvas.matches('.inspect')) window.onPiece?.(performance.now() - window.askedAt);
    };
  })()`);
  return async (act: () => Promise<unknown>) => {
    // The promise is made before the act, so a piece that comes during the act isn't missed.
    // Without void, evaluate would be given the promise itself and wait for a piece that nothing
    // has asked for yet.
    await evaluate(`void (window.piece = new Promise((resolve, reject) => {
      window.onPiece = resolve;
      setTimeout(reject, ${PATIENCE_MS}, new Error('No sharp piece came'));
    }))`);
    await act();
    return evaluate<number>('window.piece');
  };
}

/** A screen of 27 inches with small pixels, which shows most of the photo at 100 %. */
async function fillLargeScreen(): Promise<Row> {
  const window = await openWindow((folder) => takePortraits(folder, SCREENS + 1));
  try {
    await window.takeScreen(2560, 1440, 2);
    await window.find('[aria-label="效果图"] canvas');
    const pieceAfter = await watchPieces(window);
    // Takes the two stores out of the running Vue application and makes them globals, for the
    // scripts in the loop below.
    await window.evaluate(`(() => {
      const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
      [window.editor, window.library] = ['editor', 'library'].map((name) => $pinia._s.get(name));
    })()`);
    const times: number[] = [];
    for (let index = 0; index <= SCREENS; index++) {
      const zoomIn = async () => {
        await window.evaluate(`library.selectPhoto(library.photos[${index}].id)`);
        // Zooms in the same check that finds the new photo there and at rest, so the piece belongs
        // to this photo and not to the one before.
        await window.until(`
          const isThere = editor.photo?.id === library.photos[${index}].id && editor.isResting;
          if (isThere) editor.setZoomPercent(100);
          return isThere;`);
      };
      times.push(await pieceAfter(zoomIn));
      await pause(REST_MS);
    }
    // The loop runs from 0 to SCREENS, which gives six times; the first is dropped as a warm-up
    // and five remain.
    return medianRow('a whole screen of 2560 × 1440 at density 2 and 100 %', times.slice(1), 700);
  } finally {
    await window.close();
  }
}

async function lookAround(window: Window, photo: string): Promise<Row[]> {
  const { evaluate } = window;
  const exposure = await window.findSlider('曝光');
  await evaluate(`(async () => {
    const press = () => document.querySelector('[aria-label="放大"]').click();
    while (!document.querySelector('.retouch-toolbar').textContent.includes('125%')) {
      press();
      await new Promise(requestAnimationFrame);
    }
  })()`);
  // Comes after the zooming, so the requests made on the way to 125 % aren't watched.
  const pieceAfter = await watchPieces(window);
  // The preview grows first.
  await pause(5000);

  /** Each place is far from the one before. */
  const scrollTo = (place: number, by = 0) =>
    evaluate(`(() => {
      const stage = document.querySelector('.stage');
      const right = stage.scrollWidth - stage.clientWidth;
      const bottom = stage.scrollHeight - stage.clientHeight;
      stage.scrollTo(${place % 2} * right + ${by}, (${place % 3} / 2) * bottom + ${by});
    })()`);
  // Turns a share of the slider's width into a point on the screen: 0 is its left end, 0.5 its
  // middle.
  const at = (share: number) =>
    [exposure.x + share * exposure.width, exposure.y + exposure.height / 2] as const;
  async function drag(from: number, to: number, moves: number) {
    // Presses at move 0 and releases at the last: from 0.4 to 0.6 in 20 moves is 0.01 of the width
    // each.
    const place = (move: number) => at(from + ((to - from) * move) / moves);
    await window.mouse('mousePressed', ...place(0));
    await atPointerPace(moves, (move) => window.mouse('mouseMoved', ...place(move + 1)));
    await window.mouse('mouseReleased', ...place(moves));
  }

  const [first, edited, kept]: number[][] = [[], [], []];
  for (let place = 0; place < PLACES; place++) {
    // Even places lie at the left edge and odd ones at the right, while the height goes through
    // top, middle and bottom. Place 3 is right and top, place 4 left and middle. After six the
    // round starts again, with the exposure edited since.
    first.push(await pieceAfter(() => scrollTo(place)));
    // Ends at 0.55, 0.57 or 0.59 in turn, so the exposure differs from that of the place before.
    edited.push(await pieceAfter(() => drag(0.5, 0.55 + 0.02 * (place % 3), 3)));
    await pause(REST_MS);
    // Nine pixels away from the edge: to the right at the left edge, to the left at the right one.
    // In the other direction the stage could not scroll and no new piece would be asked for.
    kept.push(await pieceAfter(() => scrollTo(place, place % 2 ? -9 : 9)));
  }

  await watchInput(window);
  for (let place = 0; place < PLACES; place++) {
    // Set up before scrolling so the request can't slip by. The drag starts as soon as the page
    // has asked, while the region is still being made, which is the load this row is about.
    await evaluate('void (window.asked = new Promise((resolve) => (window.onAsk = resolve)))');
    await scrollTo(place);
    await evaluate('window.asked');
    await drag(0.4, 0.6, MOVES);
    await pause(500);
  }
  const dragged = await evaluate<number[]>('window.times');
  return [
    p95Row(`first region (${photo})`, first, 250),
    p95Row('the same after an edit', edited, 60),
    p95Row('one whose tiles are kept', kept, 40),
    p95Row('a slider meanwhile: input to paint', dragged, 20),
  ];
}
