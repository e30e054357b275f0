import { link, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import {
  makeIdentityGeometryBinding,
  type PortraitGeometryBinding,
  type PreviewPass,
} from '#shared/portrait-geometry-protocol';
import type { ProcessParams } from '#shared/process-params';
import { editorHandlers } from '../src/main/editor/handlers';
import { getDefaultParams, openPreview, renderPreview } from '../src/main/editor/preview-session';
import { startApp } from '../tests/support/app';
import { writeDng } from '../tests/support/dng';
import { photograph } from './open-window';
import type { Benchmark, Row } from './measure';

const RENDERS = 60;
const WARM_UP = 5;
const movedEdit = (index: number) => ({ exposure: 0.2 + index / 1000, contrast: 0.1 });

/** Without the way to the page: how long renders take, and what they leave behind when all is collected. */
export const renders: Benchmark = {
  name: 'session-renders',
  async measure() {
    setFlagsFromString('--expose-gc');
    const collect = runInNewContext('gc') as () => void;
    const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
    const open = async (width: number, height: number, longEdge?: number) => {
      const photo = join(folder, `${width}.jpg`);
      await photograph(width, height).jpeg().toFile(photo);
      const { previewSessionId } = await openPreview(photo, longEdge);
      return makeIdentityGeometryBinding({
        projectId: 'local',
        photoId: 'bench',
        previewSessionId,
        previewWidth: width,
        previewHeight: height,
      });
    };
    const folders = { data: folder, cache: folder, temp: folder, pictures: folder, downloads: folder };
    const answer = editorHandlers(folders, folder)['editor:renderPreview'];
    const time = async (previewPass: PreviewPass, geometry: PortraitGeometryBinding) => {
      const times: number[] = [];
      for (let i = 0; i < RENDERS; i++) {
        const request = {
          renderRequestId: `${previewPass}${i}`,
          paramsRevision: `${i}`,
          geometry,
          previewPass,
        };
        const start = performance.now();
        await answer({ ...getDefaultParams(), ...movedEdit(i) }, request);
        times.push(performance.now() - start);
      }
      return times.slice(WARM_UP);
    };
    /** In MiB, over `last` renders that follow `first` ones. */
    const growth = async (
      figure: 'external' | 'heapUsed',
      first: number,
      last: number,
      edit: (index: number) => Partial<ProcessParams>,
    ) => {
      let before = 0;
      for (let index = 0; index < first + last; index++) {
        if (index === first) {
          collect();
          before = process.memoryUsage()[figure];
        }
        await renderPreview({ ...getDefaultParams(), ...edit(index) });
      }
      collect();
      return (process.memoryUsage()[figure] - before) / 2 ** 20;
    };
    try {
      const geometry = await open(1920, 1280, 1920);
      const drags = await time('drag', geometry);
      const settles = await time('settle', geometry);
      const frames = await growth('external', 16, 12, (i) => ({ exposure: (i % 10) / 20 - 0.2 }));
      await open(512, 512);
      const heap = await growth('heapUsed', 60, 50, (i) => ({
        exposure: (i % 20) / 10 - 1,
        contrast: (i % 7) / 10 - 0.3,
      }));
      const row = (what: string, value: number, goal: number): Row => ({
        what,
        unit: 'MiB',
        values: [value],
        goal: { at: 'max', value: goal },
      });
      return [
        { what: 'drag frame', unit: 'ms', values: drags, goal: { at: 'p95', value: 8 } },
        { what: 'settled frame at 1920', unit: 'ms', values: settles, goal: { at: 'p95', value: 60 } },
        row('growth over 12 renders at 1920', frames, 75),
        row('growth of the heap over 50 renders', heap, 5),
      ];
    } finally {
      await rm(folder, { recursive: true });
    }
  },
};

const SWITCHES = 30;

/** What the editor waits for: from the page's call to the whole answer in its hands. */
export const session: Benchmark = {
  name: 'session',
  async measure() {
    const app = await startApp({ signedIn: true });
    const inPage = async <T>(body: string) => {
      const { result, exceptionDetails } = await app.cdp<{
        result: { value: T };
        exceptionDetails?: { exception?: { description: string } };
      }>('Runtime.evaluate', {
        expression: `(async () => { ${body} })()`,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
      return result.value;
    };
    try {
      const folder = join(app.dataDir, 'photos');
      await mkdir(folder);
      const [width, height] = [6000, 4000];
      const jpeg = await photograph(width, height).jpeg({ quality: 92 }).toBuffer();
      const photos = await copies(join(folder, 'photo.jpg'), (path) => writeFile(path, jpeg));
      const raws = await copies(join(folder, 'photo.dng'), async (path) => {
        const rgb = await photograph(width, height).removeAlpha().raw().toBuffer();
        await writeDng(path, { width, height, rgb }, { preview: { jpeg, width, height } });
      });

      const timed = `const timed = async (work) => {
        const start = performance.now();
        await work();
        return performance.now() - start;
      };
      const photos = ${JSON.stringify(photos)};
      const times = [];`;
      const openAll = (paths: string[]) =>
        inPage<number[]>(`${timed}
          for (const path of ${JSON.stringify(paths)}) times.push(await timed(() => api.editor.openPreview(path, 1920)));
          return times;`);
      const cold = await openAll(photos);
      const coldRaw = await openAll(raws);
      const cached = await inPage<number[]>(`${timed}
        await api.editor.openPreview(photos[0], 1920);
        await api.editor.openPreview(photos[1], 1920);
        for (const i of photos.keys()) times.push(await timed(() => api.editor.openPreview(photos[i % 2], 1920)));
        return times;`);
      const render = (pass: string) =>
        inPage<number[]>(`${timed}
          const { previewSessionId, width, height } = await api.editor.openPreview(photos[0], 1920);
          const params = await api.editor.defaultParams();
          const geometry = { previewSessionId, previewWidth: width, previewHeight: height };
          for (let i = 0; i < ${RENDERS}; i++) {
            const request = { renderRequestId: 'bench' + i, paramsRevision: '' + i, geometry, previewPass: '${pass}' };
            const edit = { ...params, ...(${movedEdit})(i) };
            times.push(await timed(() => api.editor.renderPreview(edit, request)));
          }
          return times.slice(${WARM_UP});`);
      const drag = await render('drag');
      const settle = await render('settle');
      const row = (what: string, values: number[], value?: number): Row => ({
        what,
        unit: 'ms',
        values,
        ...(value && { goal: { at: 'p95', value } }),
      });
      return [
        row('open a 24-megapixel JPEG', cold, 250),
        row('open a 24-megapixel RAW file by its own JPEG', coldRaw, 300),
        row('open a photo again, still decoded', cached, 60),
        row('drag frame, with its way to the page', drag),
        row('settled frame at 1920, with its way to the page', settle),
      ];
    } finally {
      await app.quit();
      await rm(app.dataDir, { recursive: true, force: true });
    }
  },
};

/** One file under many names. */
async function copies(path: string, write: (path: string) => Promise<void>): Promise<string[]> {
  await write(path);
  const names = Array.from({ length: SWITCHES }, (_, index) => path.replace('.', `-${index}.`));
  for (const name of names) await link(path, name);
  return names;
}
