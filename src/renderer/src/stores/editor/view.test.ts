import { expect, test, vi } from 'vitest';
import type { SentInspectRequest } from '#shared/inspect-overlay';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const CROP = { x: 0.4, y: 0.4, width: 0.2, height: 0.2 };

test.each([
  ['a tight crop is sharpened though it is fitted', CROP, 1, 2.5],
  ['a fitted photo waits for the refined preview that will do', null, 1, undefined],
  ['on a screen with more pixels than that, it is sharpened', null, 2, 1.25],
])('%s', async (_, crop, pixelRatio, screenScale) => {
  const asked: SentInspectRequest[] = [];
  const { editor, state, open, pass } = await startEditor({
    'editor:gradeInspectViewport': (request) => {
      asked.push(request);
      return { ok: false, reason: 'working-set' };
    },
  });
  vi.stubGlobal('devicePixelRatio', pixelRatio);
  await open(photo('a'));
  Object.assign(state, { geometry: { ...editor.geometry, crop }, cropCommitted: crop !== null });
  const previewDisplay = crop ? { width: 384, height: 256 } : { width: 1920, height: 1280 };
  const shownWidth = crop ? 960 : 1200;
  void editor.syncInspectOverlay({
    ...{
      scrollLeft: 0,
      scrollTop: 0,
      viewWidth: 1400,
      viewHeight: 900,
      physicalStageEdge: 1400 * pixelRatio,
    },
    ...{ previewDisplay, shownPercent: (100 * shownWidth) / previewDisplay.width },
    ...{ memoryPressure: false, compareEnabled: false, cropUi: false },
  });
  await pass(100);
  expect(asked.map((request) => [request.screenScale, request.viewport])).toEqual(
    screenScale ? [[screenScale, { x: 0, y: 0, ...previewDisplay }]] : [],
  );
});

test('a sharp piece, here in plain colours, lies over its photo until a frame shows another edit', async () => {
  const { editor, main, state, open, pass } = await startEditor({
    'editor:gradeInspectViewport': () => ({
      ...{ ok: true, kind: 'pixel', width: 1, height: 1, originX: 0, originY: 0, tileCount: 1 },
      rgb: new Float32Array([0, 0.5, 1]),
    }),
  });
  vi.stubGlobal('devicePixelRatio', 1);
  await open(photo('a'));
  Object.assign(state, { geometry: { ...editor.geometry, crop: CROP }, cropCommitted: true });
  const previewDisplay = { width: 384, height: 256 };
  void editor.syncInspectOverlay({
    ...{ scrollLeft: 0, scrollTop: 0, viewWidth: 1400, viewHeight: 900, physicalStageEdge: 1400 },
    ...{ previewDisplay, shownPercent: 250, memoryPressure: false, compareEnabled: false, cropUi: false },
  });
  await pass(100);
  expect(editor.inspectOverlay).toEqual({
    ...{ width: 1, height: 1, rgba: new Uint8ClampedArray([0, 128, 255, 255]) },
    previewViewport: { x: 0, y: 0, ...previewDisplay },
  });

  main.renderMs = 20;
  editor.setParam('exposure', 0.2);
  expect(editor.isInspectOverlayCurrent()).toBe(true);
  await pass(50);
  expect(editor.isInspectOverlayCurrent()).toBe(false);
});
