/*
 * Measures the library at two levels. scan and thumbnails call the library tasks in a worker
 * process of their own, without a window; largeProject drives the whole application through an
 * import and repeated openings. All files are made in one temporary folder, with a subfolder for
 * each part, and the folder is removed at the end even after an error. The parts run one after
 * another.
 */
import { copyFile, link, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { libraryTasks } from '../src/main/library/library-tasks';
import { createWorkerProcess } from '../src/main/worker-process';
import type { Benchmark, Row } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

const SCANNED_FILES = 10_000;
const THUMBNAILS = 320;
const PROJECT_PHOTOS = 30_000;

/**
 * The path is taken from the working directory, so the application has to be built and the
 * benchmark started at the root of the project.
 */
const startProcess = (threads: number) =>
  createWorkerProcess(resolve('out/main/library-worker.js'), libraryTasks, { threads, background: true });

export const library: Benchmark = {
  name: 'library',
  title: 'Library',
  async measure() {
    const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
    try {
      return [
        await scan(join(folder, 'scan')),
        await thumbnails(join(folder, 'photos')),
        ...(await largeProject(join(folder, '三万张照片'))),
      ];
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  },
};

async function scan(folder: string): Promise<Row> {
  for (let i = 0; i < SCANNED_FILES; i++) {
    const inner = join(folder, `card-${i % 10}`);
    // The first ten files each open a new folder, since i % 10 is i there. In the end each of the
    // ten holds 1000 files, which are empty because the scan is measured by their number.
    if (i < 10) await mkdir(inner, { recursive: true });
    await writeFile(join(inner, `IMG_${i}.JPG`), '');
  }
  const run = startProcess(16);
  const values = [];
  for (let round = 0; round < 5; round++) {
    const start = performance.now();
    const { photos } = await run('scanFolder', [folder]);
    // A scan that misses files would look fast, so a wrong count ends the benchmark.
    if (photos.length !== SCANNED_FILES) throw new Error(`the scan found ${photos.length} files`);
    values.push(performance.now() - start);
  }
  return { what: 'scan of 10,000 files', unit: 'ms', values, goal: { at: 'max', value: 1000 } };
}

async function thumbnails(folder: string): Promise<Row> {
  await mkdir(folder);
  const first = join(folder, '0.jpg');
  await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(first);
  const paths = [first];
  // Sixteen files of their own, then links to them in turn, so each is read under 20 names. The
  // assignment inside the call notes the new path in the list and passes it on as the target.
  for (let i = 1; i < 16; i++) await copyFile(first, (paths[i] = join(folder, `${i}.jpg`)));
  for (let i = 16; i < THUMBNAILS; i++) await link(paths[i % 16], (paths[i] = join(folder, `${i}.jpg`)));

  const run = startProcess(8);
  // One thumbnail before the clock starts, so the first use of the worker isn't counted.
  await run('renderThumbnail', [first, 480, 82]);
  const values = [];
  for (let round = 0; round < 3; round++) {
    const start = performance.now();
    await Promise.all(paths.map((path) => run('renderThumbnail', [path, 480, 82])));
    // All 320 are asked for at once and share eight threads, so this is the time per photo of the
    // whole batch, not how long one takes: 4000 ms in all are 12.5 ms each.
    values.push((performance.now() - start) / paths.length);
  }
  return {
    what: 'thumbnail of 24 megapixels, each of many',
    unit: 'ms',
    values,
    goal: { at: 'median', value: 12.5 },
  };
}

/** The whole application: an import of 30,000 photos, and their project opened from the home page. */
async function largeProject(folder: string): Promise<Row[]> {
  await mkdir(folder);
  const first = join(folder, 'IMG_0.jpg');
  await photograph(1200, 800).jpeg().toFile(first);
  for (let i = 1; i < PROJECT_PHOTOS; i++) await link(first, join(folder, `IMG_${i}.jpg`));

  const app = await openApp();
  // Stands in for the folder dialog, and has to be set before the click that starts the import.
  app.desktop.openFolder = () => folder;
  /** Clicks what has the text, and answers the time until the project's first painted frame. */
  const clickAndWait = (text: string) =>
    app.evaluate<number>(`(async () => {
      const frame = () => new Promise(requestAnimationFrame);
      const find = () =>
        document.evaluate('//body//*[text()[contains(., "${text}")]]', document).iterateNext();
      while (!find()) await frame();
      const start = performance.now();
      find().click();
      while (!document.querySelector('.retouch')) await frame();
      await frame();
      return performance.now() - start;
    })()`);
  const goHome = () => app.evaluate(`document.querySelector('[aria-label="返回主页面"]').click()`);

  try {
    const imported = await clickAndWait('新建项目');
    const opened = [];
    for (let round = 0; round < 5; round++) {
      // The pauses let the opened project and then the home page settle. If .retouch were still in
      // the document at the next click, clickAndWait would stop at once and answer far too short a
      // time.
      await sleep(2000);
      await goHome();
      await sleep(1000);
      // The project is found on the home page by the name of its folder.
      opened.push(await clickAndWait(basename(folder)));
    }
    // The import happens once, so it is a single value without a goal; the openings are judged by
    // the median of five.
    return [
      { what: 'import of 30,000 photos', unit: 'ms', values: [imported] },
      {
        what: 'opening a project of 30,000 photos',
        unit: 'ms',
        values: opened,
        goal: { at: 'median', value: 300 },
      },
    ];
  } finally {
    await app.close();
  }
}
