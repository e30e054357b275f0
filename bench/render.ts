/*
 * Times preview renders by calling the handler in this process and then again from the real page,
 * and checks how much memory a series of renders leaves behind. Both timings change the edit a
 * little for each render and drop the first few. Memory is read only right after a forced
 * collection, so what counts is what is still held. The rows from the page have no goal; set
 * beside the first ones, they show what the way there costs.
 */
import { mkdtemp, rm } from 'node:fs/promises';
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
import { p95Row, type Benchmark, type Row } from './measure';
import { openApp } from './open-app';
import { photograph } from './photograph';

/**
 * Unlike a count of kept runs, this includes the warm-up: 55 times remain.
 */
const RENDERS = 60;
const WARM_UP = 5;
/**
 * Exposure goes from 0.2 to 0.259 over 60 renders, so no two edits are alike. The function's
 * source text is also pasted into the page's script, so it must use nothing but its argument.
 */
const movedEdit = (index: number) => ({ exposure: 0.2 + index / 1000, contrast: 0.1 });

export const render: Benchmark = {
  name: 'render',
  title: 'Rendering a preview of 1920 pixels',
  measure: async () => [...(await inMainProcess()), ...(await forPage())],
};

/** Without the way to the page: how long renders take, and what they leave behind when all is collected. */
async function inMainProcess(): Promise<Row[]> {
  // The flag gives `gc` only to contexts made after it is set, so the function is taken from a new
  // context, and this line has to come first.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
  const open = async (width: number, height: number) => {
    // Named by its width alone, so each photo opened here needs a different one.
    const photo = join(folder, `${width}.jpg`);
    await photograph(width, height).jpeg().toFile(photo);
    const { previewSessionId } = await openPreview(photo, width);
    return makeIdentityGeometryBinding({
      projectId: 'local',
      photoId: 'bench',
      previewSessionId,
      previewWidth: width,
      previewHeight: height,
    });
  };
  // One temporary folder stands in for all of them and is removed at the end.
  const folders = { data: folder, cache: folder, temp: folder, pictures: folder, downloads: folder };
  const answer = editorHandlers(folders, folder)['editor:renderPreview'];
  const time = async (previewPass: PreviewPass, geometry: PortraitGeometryBinding) => {
    const times: number[] = [];
    for (let i = 0; i < RENDERS; i++) {
      // Only a drag asks for a packed answer; for the other pass the spread of `false` adds no
      // field.
      const request = {
        renderRequestId: `${previewPass}${i}`,
        paramsRevision: `${i}`,
        geometry,
        previewPass,
        ...(previewPass === 'drag' && { packed: true as const }),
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
      // With 16 and 12, the first reading comes just before render 17 and the last after render
      // 28. What the first renders set up for good is thus not counted as growth. The result is
      // negative if memory shrinks.
      if (index === first) {
        collect();
        before = process.memoryUsage()[figure];
      }
      await renderPreview({ ...getDefaultParams(), ...edit(index) });
    }
    collect();
    return [(process.memoryUsage()[figure] - before) / 2 ** 20];
  };
  try {
    const geometry = await open(1920, 1280);
    const drags = await time('drag', geometry);
    const settles = await time('settle', geometry);
    // Goes through ten exposures from -0.2 to 0.25 and then starts over.
    const frames = await growth('external', 16, 12, (i) => ({ exposure: (i % 10) / 20 - 0.2 }));
    // Opened for its effect alone: the binding is dropped, and the renders of `growth` name no
    // session.
    await open(512, 512);
    // Twenty exposures and seven contrasts have no common factor, so a pair returns only after 140
    // renders and all 100 edits here differ.
    const heap = await growth('heapUsed', 50, 50, (i) => ({
      exposure: (i % 20) / 10 - 1,
      contrast: (i % 7) / 10 - 0.3,
    }));
    return [
      p95Row('drag frame', drags, 8),
      p95Row('settled frame', settles, 60),
      {
        what: 'growth outside the heap, renders 17 to 28',
        unit: 'MiB',
        values: frames,
        goal: { at: 'max', value: 75 },
      },
      {
        what: 'growth of the heap, renders 51 to 100',
        unit: 'MiB',
        values: heap,
        goal: { at: 'max', value: 5 },
      },
    ];
  } finally {
    await rm(folder, { recursive: true });
  }
}

async function forPage(): Promise<Row[]> {
  const app = await openApp();
  try {
    // Inside the app's data folder, so closing the app removes it too.
    const photo = join(app.dataDir, 'photo.jpg');
    await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
    const time = async (what: string, pass: PreviewPass): Promise<Row> => {
      // The whole loop runs in the page, so a time spans the call, the render and the answer's way
      // back, but not the protocol that starts this script. Each pass opens the photo anew and
      // builds the geometry from that answer.
      const values = await app.evaluate<number[]>(`(async () => {
        const { previewSessionId, width, height } = await api.editor.openPreview(${JSON.stringify(photo)}, 1920);
        const params = await api.editor.defaultParams();
        const geometry = { previewSessionId, previewWidth: width, previewHeight: height };
        const times = [];
        for (let i = 0; i < ${RENDERS}; i++) {
          const request = { renderRequestId: 'bench' + i, paramsRevision: '' + i, geometry, previewPass: '${pass}', ...(${pass === 'drag'} && { packed: true }) };
          const edit = { ...params, ...(${movedEdit})(i) };
          const start = performance.now();
          await api.editor.renderPreview(edit, request);
          times.push(performance.now() - start);
        }
        return times;
      })()`);
      return { what, unit: 'ms', values: values.slice(WARM_UP) };
    };
    // One after the other, as two passes at once would slow each other down.
    return [
      await time('drag frame, with its way to the page', 'drag'),
      await time('settled frame, with its way to the page', 'settle'),
    ];
  } finally {
    await app.close();
  }
}
