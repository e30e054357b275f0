/*
 * Times local adjustments in two settings and joins the rows of both. The first drives the real
 * window: it drags a slider over eight painted layers, then paints with a brush while the page
 * notes how long a pointer move takes to reach the tint canvas, once alone and once with previews
 * rendering alongside. The second calls the preview, mask and export functions directly, on a
 * generated photo in a temporary folder. They run one after the other, so that neither loads the
 * machine while the other is timed.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { defaultGeometry } from '#shared/editor-types';
import {
  createLocalAdjustmentLayer,
  MAX_BRUSH_STROKES,
  MAX_STROKE_POINTS,
  type LocalAdjustmentLayer,
} from '#shared/local-adjustment';
import { makeIdentityGeometryBinding, type PreviewPass } from '#shared/portrait-geometry-protocol';
import { renderFullResolution } from '../src/main/editor/export-render';
import { holdExportMemory } from '../src/main/editor/export/memory';
import {
  getDefaultParams,
  openPreview,
  renderPreview,
  samDecodePreview,
} from '../src/main/editor/preview-session';
import { dragExposure } from './drag';
import { medianRow, p95Row, timeDifference, timeOf, type Benchmark, type Row } from './measure';
import { atPointerPace, openWindow } from './open-window';
import { photograph } from './photograph';

/**
 * Kept renders for each pass; the WARM_UP ones run before them and are dropped.
 */
const RENDERS = 30;
const WARM_UP = 3;
const FILES = 5;
/**
 * Kept clicks: one more is made, since the first is cut off.
 */
const CLICKS = 20;
const MOVES = 300;

/** As much as a brush mask takes: long strokes all over the photo, some of them erasing. */
function paintedLayer(id: string): LocalAdjustmentLayer {
  // Strokes 4, 9, 14 and so on erase, and the radius cycles through 0.02, 0.03, 0.04 and 0.05.
  // Points run from the left edge to just short of the right one, on a wave between 0.05 and 0.95
  // of the height; adding the stroke's index shifts the wave, so that strokes don't lie on each
  // other. Rounding to four decimals keeps the JSON that goes to the page short.
  const strokes = Array.from({ length: MAX_BRUSH_STROKES }, (_, stroke) => ({
    erase: stroke % 5 === 4,
    radius: 0.02 + 0.01 * (stroke % 4),
    points: Array.from({ length: MAX_STROKE_POINTS }, (_, i) => ({
      x: Math.round(10_000 * (i / MAX_STROKE_POINTS)) / 10_000,
      y: Math.round(10_000 * (0.5 + 0.45 * Math.sin(i / 30 + stroke))) / 10_000,
    })),
  }));
  return withExposure(
    createLocalAdjustmentLayer('brush', id, { manualMask: { kind: 'brush', radius: 0.04, strokes } }),
    0.2,
  );
}

/**
 * Copies both the layer and its params, so the shared layers below stay as they are. As a const it
 * exists only from here on: paintedLayer may name it above, but must not be called before this
 * line has run.
 */
const withExposure = (layer: LocalAdjustmentLayer, exposure: number): LocalAdjustmentLayer => ({
  ...layer,
  params: { ...layer.params, exposure },
});

const layers = [
  paintedLayer('a'),
  withExposure(createLocalAdjustmentLayer('linear-gradient', 'b'), -0.4),
  withExposure(createLocalAdjustmentLayer('radial-gradient', 'c'), 0.4),
];

/** Three layers, one of them with all the strokes that a mask may have. */
export const masks: Benchmark = {
  name: 'masks',
  title: 'Adjusting parts of a photo of 24 megapixels',
  measure: async () => [...(await inWindow()), ...(await inMainProcess())],
};

async function inWindow(): Promise<Row[]> {
  const window = await openWindow();
  const { evaluate } = window;
  try {
    await window.findSlider('曝光');
    // Puts the editor's store on the window, so that the later snippets can simply say `editor`.
    // Pinia's map has a store only once something has used it, hence the wait for the slider
    // first.
    await evaluate(`(() => {
      const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
      window.editor = $pinia._s.get('editor');
    })()`);
    const eight = Array.from({ length: 8 }, (_, i) => paintedLayer(String(i)));
    await evaluate(`editor.patchParams({ localAdjustments: ${JSON.stringify(eight)} })`);
    // Leaves time for the work that the patch sets off, which would otherwise count in the drag.
    await pause(1000);
    const slider = await dragExposure(window);

    // Painting starts without the eight layers, so its times don't include theirs.
    await evaluate(`editor.patchParams({ localAdjustments: [] })`);
    // `??=` keeps the first move since the last tint, so a tint that answers several moves is
    // timed from the oldest. With moves at 100 and 108 ms and a tint at 115, it notes 15, not 7.
    // The original putImageData runs first, so its own time counts too, and other canvases leave
    // the pending move alone.
    await evaluate(`(async () => {
      editor.setActiveAdjustTab('local');
      await editor.beginManualMaskTool('brush');
      window.tints = [];
      let move = null;
      addEventListener('pointermove', (event) => (move ??= event.timeStamp), true);
      const put = CanvasRenderingContext2D.prototype.putImageData;
      CanvasRenderingContext2D.prototype.putImageData = function (...given) {
        put.apply(this, given);
        if (!move || !this.canvas.closest('.mask-tint')) return;
        window.tints.push(performance.now() - move);
        move = null;
      };
    })()`);
    const paint = async () => {
      const { x, y, width, height } = await window.find('[aria-label="效果图"]');
      // A winding path that stays between 10% and 90% of the picture on both axes; it starts at
      // the middle of the width, 90% down.
      const at = (move: number) =>
        [
          x + width * (0.5 + 0.4 * Math.sin(move / 30)),
          y + height * (0.5 + 0.4 * Math.cos(move / 19)),
        ] as const;
      await window.mouse('mousePressed', ...at(0));
      await atPointerPace(MOVES, (move) => window.mouse('mouseMoved', ...at(move)));
      await window.mouse('mouseReleased', ...at(MOVES));
      // Lets the last tints come in before the list is read.
      await pause(500);
      // Reading also empties the list, so the second painting doesn't answer the times of the
      // first.
      return evaluate<number[]>('window.tints.splice(0)');
    };
    const quiet = await paint();
    // The inner function is started but not awaited, so this call returns while the loop goes on.
    // It asks for one frame at a time, each with another random exposure, until `window.renders`
    // is false.
    await evaluate(`(async () => {
      const params = await api.editor.defaultParams();
      window.renders = true;
      void (async () => {
        while (window.renders) await api.editor.renderPreview({ ...params, exposure: Math.random() });
      })();
    })()`);
    const busy = await paint();
    await evaluate('window.renders = false');
    return [
      p95Row('painting: pointer to tint', quiet, 12),
      p95Row('the same while frames render', busy, 12),
      p95Row('a colour slider over eight such layers', slider, 20),
    ];
  } finally {
    await window.close();
  }
}

async function inMainProcess(): Promise<Row[]> {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
  const photo = join(folder, 'photo.jpg');
  await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
  try {
    const { previewSessionId, width, height } = await openPreview(photo, 1920);
    // The same session goes into the geometry and into the clicks below, so both work on the photo
    // just opened.
    const place = { projectId: 'local', photoId: 'bench', previewSessionId };
    const geometry = makeIdentityGeometryBinding({ ...place, previewWidth: width, previewHeight: height });
    const time = async (previewPass: PreviewPass) => {
      const times: number[] = [];
      for (let i = 0; i < RENDERS + WARM_UP; i++) {
        // Only the linear gradient changes, from 0 to 0.32 over the 33 renders, as when someone
        // drags its slider. `with` answers a new array, in which the brush layer is still the same
        // object.
        const localAdjustments = layers.with(1, withExposure(layers[1], i / 100));
        const request = {
          renderRequestId: `${previewPass}${i}`,
          paramsRevision: `${i}`,
          geometry,
          previewPass,
        };
        times.push(await timeOf(() => renderPreview({ ...getDefaultParams(), localAdjustments }, request)));
      }
      return times.slice(WARM_UP);
    };
    const drags = await time('drag');
    const settles = await time('settle');

    const clicks: number[] = [];
    // Makes 21 clicks, from 0.2 to 0.7 of the width, each at a new point; the row takes the last
    // 20.
    for (let i = 0; i <= CLICKS; i++) {
      const point = { x: 0.2 + i / 40, y: 0.5, label: 1 } as const;
      clicks.push(await timeOf(() => samDecodePreview([point], 1024, previewSessionId)));
    }
    // Both kinds of export have the same exposure, so the difference is the cost of the layers
    // alone. One pair warms up and five are kept.
    const files = await holdExportMemory(() =>
      timeDifference({ count: FILES, warmUp: 1 }, (withLayers) =>
        renderFullResolution(
          photo,
          { exposure: 0.2, localAdjustments: withLayers ? layers : [] },
          defaultGeometry(),
        ),
      ),
    );
    return [
      medianRow('drag frame after a local slider', drags, 10),
      medianRow('settled frame after a local slider', settles, 60),
      medianRow('file of 24 megapixels, more than without layers', files, 500),
      medianRow('click to mask, after the first one', clicks.slice(1), 150),
    ];
  } finally {
    await rm(folder, { recursive: true });
  }
}
