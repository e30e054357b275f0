import { expect, test, vi } from 'vitest';
import { WATERMARK_STORAGE_KEY, type WatermarkPickResult } from '#shared/export-watermark';
import { startEditor } from '../../../../../tests/support/editor-store';

test('a picked logo is placed, shown and kept', async () => {
  let picked: WatermarkPickResult = null;
  const { editor } = await startEditor({
    'editor:pickWatermarkImage': () => picked,
    'editor:readWatermarkDataUrl': (path) => `data:${path}`,
  });
  const kept = vi.spyOn(localStorage, 'setItem');
  expect(await editor.pickWatermarkImage()).toBeNull();
  expect(editor).toMatchObject({ syncStatusMessage: null, exportWatermark: { enabled: false } });

  picked = { ok: true, path: '/logo.png' };
  expect(await editor.pickWatermarkImage()).toBe('/logo.png');
  const placed = { enabled: true, imagePath: '/logo.png', offsetX: 0.925, offsetY: 0.925 };
  expect(editor).toMatchObject({
    exportWatermark: placed,
    watermarkPreviewDataUrl: 'data:/logo.png',
    syncStatusMessage: '已选择水印图片',
  });
  expect(kept.mock.lastCall![0]).toBe(WATERMARK_STORAGE_KEY);
  expect(JSON.parse(kept.mock.lastCall![1])).toMatchObject(placed);

  editor.patchExportWatermark({ offsetX: 0.2 });
  picked = '/other.png';
  await editor.pickWatermarkImage();
  expect(editor).toMatchObject({
    exportWatermark: { offsetX: 0.2 },
    watermarkPreviewDataUrl: 'data:/other.png',
  });
  picked = { ok: false, reason: 'too_large' };
  expect(await editor.pickWatermarkImage()).toBeNull();
  expect(editor.syncStatusMessage).toBe('暂时只支持导入10M以内的图片');
  editor.clearWatermarkImage();
  expect(await editor.ensureWatermarkPreview()).toBeNull();

  const { toasts } = await import('../../lib/toast');
  editor.patchExportWatermark({ enabled: true });
  expect(editor.activeWatermark()).toBeUndefined();
  expect(toasts.at(-1)?.text).toContain('不带水印');
});
