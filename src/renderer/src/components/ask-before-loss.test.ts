/*
 * Sends made-up close events to `askBeforeLoss`, with a stubbed `api` and a mocked dialog, and
 * reads from `close` whether the window went. The module remembers that it is leaving, so the test
 * that really closes must stay the last.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ExportHistoryJob } from '#shared/export-types';
import { useBatchExportStore, type LiveExport } from '../stores/batch-export';
import { askConfirm } from '../ui';
import { askBeforeLoss } from './ask-before-loss';

// Vitest lifts this above the imports, so the module under test gets the mocked dialog.
vi.mock('../ui', () => ({ askConfirm: vi.fn() }));

const app = { isStored: vi.fn(async () => true) };
const batchExport = { cancel: vi.fn() };
const close = vi.fn();

beforeEach(() => {
  vi.resetAllMocks();
  app.isStored.mockResolvedValue(true);
  vi.stubGlobal('api', { app, batchExport });
  vi.stubGlobal('close', close);
  // With `window` as the global object, `window.close()` reaches the stub above.
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('localStorage', { getItem: () => null });
  setActivePinia(createPinia());
});

/** Answers whether the window may go. */
async function wishToClose(): Promise<boolean> {
  await askBeforeLoss(new Event('close-wish', { cancelable: true }));
  return close.mock.calls.length > 0;
}

test('what the disk has refused is lost only to who says so', async () => {
  app.isStored.mockResolvedValue(false);
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  expect(await wishToClose()).toBe(false);
  expect(vi.mocked(askConfirm).mock.lastCall![0].title).toBe('刚才的更改还没有保存');
});

test('a batch export is broken off only by who says so; its last files are known before the window closes', async () => {
  const exports = useBatchExportStore();
  exports.batch = { status: 'running', total: 5, completed: 2 } as LiveExport;
  // The second question is not the end of it: both jobs have to leave the running state before the
  // window closes.
  exports.history = ['single', 'batch'].map((id) => ({ id, status: 'running' }) as ExportHistoryJob);
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  expect(await wishToClose()).toBe(false);
  expect(vi.mocked(askConfirm).mock.lastCall![0].text).toContain('还有 3 张');

  vi.mocked(askConfirm).mockResolvedValueOnce(true);
  // Not awaited yet, since it settles only after the history entries below are done.
  const closes = wishToClose();
  await vi.waitFor(() => expect(batchExport.cancel).toHaveBeenCalled());
  // One turn of the timer lets pending promises run, so a premature close would show.
  await new Promise((resolve) => setTimeout(resolve));
  expect(close).not.toHaveBeenCalled();
  exports.patchHistory('batch', { status: 'done' });
  await new Promise((resolve) => setTimeout(resolve));
  expect(close).not.toHaveBeenCalled();
  exports.patchHistory('single', { status: 'done' });
  expect(await closes).toBe(true);
  // The module is leaving now and returns before `preventDefault`; the event must be cancelable
  // for this to prove anything.
  const last = new Event('close-wish', { cancelable: true });
  await askBeforeLoss(last);
  expect(last.defaultPrevented).toBe(false);
});
