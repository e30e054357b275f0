import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { watchInput } from './drag';
import { p95Row, type Benchmark, type Row } from './measure';
import { atPointerPace, openWindow, type Window } from './open-window';
import { photograph } from './photograph';

const PLACES = 15;
const MOVES = 20;
const PATIENCE_MS = 60_000;
/** Until tiles beside the view are made as well. */
const REST_MS = 1500;

/** From the page's request to the end of the canvas paint that answers it, on 24 megapixels at 125 %. */
export const inspect: Benchmark = {
  name: 'inspect',
  title: 'Looking closely at a photo: request to paint',
  async measure() {
    const rows: Row[] = [];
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
    return rows;
  },
};

async function takePhoto(folder: string, orientation: number) {
  const photo = join(folder, 'a.jpg');
  await photograph(6000, 4000).jpeg({ quality: 92 }).withMetadata({ orientation }).toFile(photo);
  return [photo];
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
  // The preview grows first.
  await pause(5000);

  /** How long the piece takes that the page asks for once something has happened. */
  async function pieceAfter(act: () => Promise<unknown>) {
    await evaluate(`void (window.piece = new Promise((resolve, reject) => {
      window.onPiece = resolve;
      setTimeout(reject, ${PATIENCE_MS}, new Error('No sharp piece came'));
    }))`);
    await act();
    return evaluate<number>('window.piece');
  }
  /** Each place is far from the one before. */
  const scrollTo = (place: number, by = 0) =>
    evaluate(`(() => {
      const stage = document.querySelector('.stage');
      const right = stage.scrollWidth - stage.clientWidth;
      const bottom = stage.scrollHeight - stage.clientHeight;
      stage.scrollTo(${place % 2} * right + ${by}, (${place % 3} / 2) * bottom + ${by});
    })()`);
  const at = (share: number) =>
    [exposure.x + share * exposure.width, exposure.y + exposure.height / 2] as const;
  async function drag(from: number, to: number, moves: number) {
    const place = (move: number) => at(from + ((to - from) * move) / moves);
    await window.mouse('mousePressed', ...place(0));
    await atPointerPace(moves, (move) => window.mouse('mouseMoved', ...place(move + 1)));
    await window.mouse('mouseReleased', ...place(moves));
  }

  const [first, edited, kept]: number[][] = [[], [], []];
  for (let place = 0; place < PLACES; place++) {
    first.push(await pieceAfter(() => scrollTo(place)));
    edited.push(await pieceAfter(() => drag(0.5, 0.55 + 0.02 * (place % 3), 3)));
    await pause(REST_MS);
    kept.push(await pieceAfter(() => scrollTo(place, place % 2 ? -9 : 9)));
  }

  await watchInput(window);
  for (let place = 0; place < PLACES; place++) {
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
