import { link, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { summarizeDurations } from '#shared/preview-perf-metrics';
import { watchInput } from './drag';
import { stepsOf, withExports } from './export';
import { medianRow, p95Row, type Benchmark } from './measure';
import { atPointerPace, openWindow } from './open-window';
import { takeLandscape } from './photograph';

/** For each of the window's three rows, after a first one that loads the models. */
const PHOTOS = 5;
const MOVES = 60;
const FILES = 9;

/** With the models that every machine has, in photos that nobody has looked at. */
export const sky: Benchmark = {
  name: 'sky',
  title: 'A new sky in photos of 24 megapixels',
  async measure() {
    const window = await openWindow((folder) => takeLandscapes(folder, 1 + 3 * PHOTOS));
    const { evaluate } = window;
    const clicks: number[] = [];
    const afterSelection: number[] = [];
    const drags: number[] = [];
    try {
      const slider = await window.findSlider('曝光');
      await evaluate(`(() => {
        const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
        const [editor, library] = ['editor', 'library'].map((name) => $pinia._s.get(name));
        const until = async (isSo) => {
          while (!isSo()) await new Promise(requestAnimationFrame);
        };
        window.openPhoto = async (index) => {
          const { id } = library.photos[index];
          library.selectPhoto(id);
          await until(() => editor.photo?.id === id && editor.isResting);
          // What is looked for in each photo that opens.
          await new Promise((resolve) => setTimeout(resolve, 2000));
        };
        window.choosePoint = () => api.editor.samDecodePreview([{ x: 0.5, y: 0.8, label: 1 }], 1024);
        window.chooseSky = async () => {
          const start = performance.now();
          editor.setImageBeautifyField('skyReplacePreset', 'sunset');
          await until(() => editor.newSky && editor.isResting);
          if (editor.newSky.failed) throw new Error('No sky');
          return performance.now() - start;
        };
      })()`);
      const newSky = async (index: number, before = '') => {
        await evaluate(`openPhoto(${index})`);
        if (before) await evaluate(before);
        return evaluate<number>('chooseSky()');
      };
      await newSky(0);
      for (let index = 1; index <= PHOTOS; index++) {
        clicks.push(await newSky(index));
        afterSelection.push(await newSky(PHOTOS + index, 'choosePoint()'));

        await evaluate(`openPhoto(${2 * PHOTOS + index})`);
        await watchInput(window);
        await evaluate('void chooseSky()');
        const at = (share: number) =>
          [slider.x + share * slider.width, slider.y + slider.height / 2] as const;
        await window.mouse('mousePressed', ...at(0.5));
        await atPointerPace(MOVES, (move) =>
          window.mouse('mouseMoved', ...at(0.5 + 0.4 * Math.sin(move / 20))),
        );
        await window.mouse('mouseReleased', ...at(0.5));
        drags.push(...(await evaluate<number[]>('window.times')));
      }
    } finally {
      await window.close();
    }
    return [
      medianRow('from the click to the screen', clicks, 1500),
      medianRow('the same after a selection by a point', afterSelection, 800),
      p95Row('a slider while the sky is looked for', drags, 20),
      medianRow('each file of a batch, more than without', await timeFiles(), 1000),
    ];
  },
};

/** One picture under many names: what is found in one is not known in the others. */
async function takeLandscapes(folder: string, count: number): Promise<string[]> {
  const [first] = await takeLandscape(folder);
  const others = Array.from({ length: count - 1 }, (_, index) => join(folder, `b${10 + index}.jpg`));
  for (const path of others) await link(first, path);
  return [first, ...others];
}

/** The search for the next photo's sky goes on while one is rendered and written. */
async function timeFiles(): Promise<number[]> {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
  try {
    const [photo] = await takeLandscape(folder);
    return await withExports(async ({ exportCopies }) => {
      const newSky = "Object.assign(params, { skyReplacePreset: 'sunset', skyReplaceStrength: 0.85 });";
      // Models are loaded, and memory is taken.
      await exportCopies(photo, 2, newSky);
      const without = summarizeDurations(stepsOf(await exportCopies(photo, FILES))).p50;
      return stepsOf(await exportCopies(photo, FILES, newSky)).map((step) => step - without);
    });
  } finally {
    await rm(folder, { recursive: true });
  }
}
