import { expect, test, vi } from 'vitest';
import type { NativeDialogs } from './port';
import { openOnce } from './single-dialogs';

test('a double click opens one dialog, and a dialog lost from sight can be opened anew', async () => {
  vi.useFakeTimers();
  const answers: ((folder: string | null) => void)[] = [];
  const openFolder = vi.fn(() => new Promise<string | null>((resolve) => answers.push(resolve)));
  const dialogs = openOnce({ openFolder } as unknown as NativeDialogs);
  const first = dialogs.openFolder({ title: '选择文件夹' });
  expect(await dialogs.openFolder({ title: '选择文件夹' })).toBeNull();
  void dialogs.openFolder({ title: '选择导出文件夹' });
  expect(openFolder).toHaveBeenCalledTimes(2);

  vi.advanceTimersByTime(5000);
  void dialogs.openFolder({ title: '选择文件夹' });
  expect(openFolder).toHaveBeenCalledTimes(3);
  answers[0]('/shoot');
  expect(await first).toBe('/shoot');
  vi.useRealTimers();
});
