/*
 * Follows nativeSize, the frame's size at 100 %, through opening, memory pressure, a return to an
 * earlier photo and a change of quality. It should depend on the chosen quality and the zoom mode,
 * not on the preview decoded so far.
 */
import { expect, test } from 'vitest';
import { effectScope, nextTick } from 'vue';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

async function startCanvas() {
  const { editor, ...rest } = await startEditor();
  const { usePreviewPreferencesStore } = await import('../../stores/preview-preferences');
  const { useShownFrame } = await import('./shown-frame');
  const frame = effectScope().run(useShownFrame)!;
  // The watcher that sets the shown frame runs only with Vue's next flush.
  const sizeAt100 = async () => {
    await nextTick();
    return frame.nativeSize.value;
  };
  return { ...rest, editor, preferences: usePreviewPreferencesStore(), sizeAt100 };
}

test('100 % is the refined preview from the first frame on, whatever size the preview has meanwhile', async () => {
  const { editor, preferences, pass, open, sizeAt100 } = await startCanvas();
  preferences.setQualityMode('high');
  const refined = { width: 2560, height: 1707 };
  await open(photo('a'));
  expect(editor.previewWidth).toBeLessThan(100);
  expect(await sizeAt100()).toEqual(refined);
  preferences.noteMemoryPressure();
  expect(await sizeAt100(), 'with a lower quality for a while').toEqual(refined);

  await open(photo('b'));
  void editor.openPhoto(photo('a'));
  expect(editor.status, 'shown from memory').toBe('ready');
  expect(await sizeAt100()).toEqual(refined);
  await pass(2000);

  editor.setZoomPercent(200);
  preferences.setQualityMode('smooth');
  // Out of fit mode the old base stays if the shape is the same: 2560 × 1067 and 1707 × 1600
  // differ by 320, within the 2560 allowed for rounding.
  expect(await sizeAt100(), 'while one looks closely').toEqual(refined);
  // Fit mode takes over the size that the lower quality gives.
  editor.resetZoomToFit();
  expect(await sizeAt100()).toEqual({ width: 1600, height: 1067 });
});
