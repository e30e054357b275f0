import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { useBatchExportStore, type LiveExport } from '../stores/batch-export';
import { askConfirm } from '../ui';
import { askBeforeLoss } from './ask-before-loss';

vi.mock('../ui', () => ({ askConfirm: vi.fn() }));

beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  setActivePinia(createPinia());
});

async function wishToClose(): Promise<boolean> {
  const wish = new Event('close-wish', { cancelable: true });
  await askBeforeLoss(wish);
  return !wish.defaultPrevented;
}

test('a batch export is broken off only by who says so', async () => {
  const close = vi.fn();
  vi.stubGlobal('close', close);
  vi.stubGlobal('window', globalThis);
  expect(await wishToClose()).toBe(true);

  useBatchExportStore().batch = { status: 'running', total: 5, completed: 2 } as LiveExport;
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  expect(await wishToClose()).toBe(false);
  expect(vi.mocked(askConfirm).mock.lastCall![0].text).toContain('还有 3 张');
  expect(close).not.toHaveBeenCalled();

  vi.mocked(askConfirm).mockResolvedValueOnce(true);
  expect(await wishToClose()).toBe(false);
  expect(close).toHaveBeenCalledOnce();
  expect(await wishToClose(), 'the window closes itself now').toBe(true);
});
