/*
 * Culls the same photos three times in the real window, then groups made-up ones in a worker
 * process. The goals show what the order is for: 90 seconds for the first run, one second for a
 * repeat and for one with another scene and sensitivity, which can draw on the first. During the
 * first run the wheel is turned and memory is sampled. The file names are shared by `shoot`, which
 * makes the photos, and `photosIn`, which lists them for the run.
 */
import { execFileSync } from 'node:child_process';
import { copyFile, link } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { CullingConfig, CullingResult } from '#shared/culling-types';
import { cullingTasks } from '../src/main/culling/culling-tasks';
import { packPhotos } from '../src/main/culling/group-photos';
import { createWorkerProcess } from '../src/main/worker-process';
import { drawPortrait } from '../tests/support/portrait';
import { growthOf, p95Row, type Benchmark, type Row } from './measure';
import { atPointerPace, openWindow } from './open-window';
import { photograph } from './photograph';

const PHOTOS = 1000;
const GROUPED = 30_000;
const WHEEL_EVENTS = 600;

/** A whole run in the real window, and the gallery that is scrolled meanwhile. */
export const culling: Benchmark = {
  name: 'culling',
  title: `Culling ${PHOTOS} photos of 24 megapixels, each with a face`,
  async measure() {
    const window = await openWindow(shoot);
    // Lays the given settings over the defaults and returns the time the run itself reports. A run
    // that ended early would pass for a fast one, so any other state throws.
    const cull = async (config: Partial<CullingConfig> = {}) => {
      const { state, elapsedMs } = await window.evaluate<
        Pick<CullingResult, 'state' | 'elapsedMs'>
      >(`(async () => {
        // A photo given up would count as a quick one.
        const config = { ...(await api.culling.defaultConfig()), perPhotoTimeoutMs: 0, ...${JSON.stringify(config)} };
        const { state, elapsedMs } = await api.culling.start({ runId: 'bench', photos: window.shoot, config });
        return { state, elapsedMs };
      })()`);
      if (state !== 'completed') throw new Error(`the run ended: ${state}`);
      return elapsedMs;
    };
    try {
      await window.find('.retouch');
      await openTab('图库');
      const grid = await window.find('.gallery [role=listbox]');
      await openTab('AI挑图');
      await window.find('.culling');
      // The list stays in the page for `cull` to use in all three runs. `void` keeps it from being
      // sent back as the result.
      await window.evaluate(`void (window.shoot = ${JSON.stringify(photosIn(window.folder))})`);
      await pause(5000);

      const held: number[] = [];
      const sampling = setInterval(() => held.push(memoryOf(window.pid)), 500);
      // Not awaited here, so the run goes on beneath the scrolling. The sampling stops when it
      // ends, whether well or not, and so covers no later run.
      const fresh = cull().finally(() => clearInterval(sampling));
      await pause(5000);
      const centre = [grid.x + grid.width / 2, grid.y + grid.height / 2] as const;
      // A hundred counts of `time` one way and a hundred back: 100 × 60 − 100 × 60 = 0, so the
      // list ends up where it was.
      const frames = await window.measureFrames(() =>
        atPointerPace(WHEEL_EVENTS, (time) =>
          window.mouse('mouseWheel', ...centre, { deltaX: 0, deltaY: time % 200 < 100 ? 60 : -60 }),
        ),
      );
      // The entries are worked out from top to bottom, which makes the three runs follow one
      // another.
      const rows: Row[] = [
        { what: 'the first run', unit: 'ms', values: [await fresh], goal: { at: 'max', value: 90_000 } },
        { what: 'the same again', unit: 'ms', values: [await cull()], goal: { at: 'max', value: 1000 } },
        {
          what: 'with another scene and sensitivity',
          unit: 'ms',
          values: [await cull({ scene: 'wedding', sensitivity: 'high' })],
          goal: { at: 'max', value: 1000 },
        },
        p95Row('frames, scrolled meanwhile', frames, 17),
        {
          what: 'the longest of them',
          unit: 'ms',
          values: [Math.max(...frames)],
          goal: { at: 'max', value: 50 },
        },
        {
          what: 'growth, second half',
          unit: 'MiB',
          values: [growthOf(held)],
          goal: { at: 'max', value: 64 },
        },
      ];
      return [...rows, await grouping()];

      // Hoisted, so the calls above reach it. The tab's text must equal the name exactly.
      function openTab(name: string) {
        return window.evaluate(`(() => {
          const tab = [...document.querySelectorAll('[role=tab]')].find((t) => t.textContent === '${name}');
          tab.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
        })()`);
      }
    } finally {
      await window.close();
    }
  },
};

const names = Array.from({ length: PHOTOS }, (_, i) => `IMG_${i}.jpg`);
const photosIn = (folder: string) =>
  names.map((name) => ({ id: name, path: join(folder, name), name, mtimeMs: 0 }));

async function shoot(folder: string): Promise<string[]> {
  const paths = names.map((name) => join(folder, name));
  const face = await drawPortrait({ x: 750 }).resize(3000, 2000).png().toBuffer();
  await photograph(6000, 4000)
    .composite([{ input: face }])
    .jpeg({ quality: 92 })
    .toFile(paths[0]);
  // More than the system would read from memory at once.
  for (let i = 1; i < 16; i++) await copyFile(paths[0], paths[i]);
  // The rest are further names for the 16 copies: number 16 leads to copy 0 and number 999 to copy
  // 7, as 999 = 62 × 16 + 7. That gives 1000 paths for the disk space of 16 photos.
  for (let i = 16; i < PHOTOS; i++) await link(paths[i % 16], paths[i]);
  return paths;
}

/** Of the main process and its children, in MiB. */
function memoryOf(pid: number): number {
  // The empty heading after `rss=` leaves bare numbers in KiB. `--ppid` adds direct children, not
  // their children.
  const sizes = execFileSync('ps', ['-o', 'rss=', '-p', String(pid), '--ppid', String(pid)], {
    encoding: 'utf8',
  });
  // The piece after the last line break is empty and counts as 0. Sizes of 204800 and 102400 make
  // 300 MiB.
  return sizes.split('\n').reduce((sum, size) => sum + Number(size), 0) / 1024;
}

async function grouping(): Promise<Row> {
  // Runs the built worker, found from the current directory, so a build has to come first.
  const run = createWorkerProcess(resolve('out/main/culling-worker.js'), cullingTasks, { threads: 1 });
  const random = () => BigInt(Math.floor(Math.random() * 2 ** 32));
  // With one time for all, time cannot part them. Two random hashes of 64 bits differ in about 32,
  // far above the `maxHamming` of 10.
  const photos = Array.from({ length: GROUPED }, () => ({
    time: 0,
    dHash: (random() << 32n) | random(),
    embedding: Array.from({ length: 193 }, () => Math.random() - 0.5),
  }));
  const options = { maxHamming: 10, embedMergeCosine: 0.9, embedSplitCosine: 0.7 };
  const values = [];
  for (let round = 0; round < 3; round++) {
    const start = performance.now();
    // Packing is inside the clock, as is the way to the worker and back.
    await run('groupPhotos', [packPhotos(photos), options]);
    values.push(performance.now() - start);
  }
  return {
    what: `grouping ${GROUPED.toLocaleString('en')} photos of one time`,
    unit: 'ms',
    values,
    goal: { at: 'max', value: 2000 },
  };
}
