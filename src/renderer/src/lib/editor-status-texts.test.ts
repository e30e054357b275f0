/*
 * Checks texts and hints that the editor shows while a picture is late, by calling the plain
 * functions behind them without mounting a component.
 */
import { expect, test } from 'vitest';
import { editorLoadingOverlayCopy } from './editor-loading-overlay';
import { stalePreviewChrome } from './stale-preview-chrome';

test('the hint of an outdated frame waits, and never stands over the crop tool', () => {
  const hints = (cropTab: boolean, busy: boolean) =>
    [400, 800, 2000].map(
      (staleForMs) =>
        stalePreviewChrome({ previewStale: busy, rendering: false, cropTab, staleForMs }).showCornerHint,
    );
  // The wait ends after 400 ms and by 800 ms at the latest.
  expect(hints(false, true)).toEqual([false, true, true]);
  expect(hints(true, true)).toEqual([false, false, false]);
  expect(hints(false, false)).toEqual([false, false, false]);
});

test('a photo without a usable name still says what happens', () => {
  // Blanks around a name are cut off, so one of blanks alone counts as missing.
  expect(editorLoadingOverlayCopy(' DSC_0042.jpg ').sub).toBe('DSC_0042.jpg');
  expect([null, '  '].map((name) => editorLoadingOverlayCopy(name).sub)).toEqual([
    '正在解码预览',
    '正在解码预览',
  ]);
});
