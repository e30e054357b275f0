/*
 * Follows two toasts on a fake clock to see when each one leaves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { showToast, toasts } from './toast';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const texts = () => toasts.map((toast) => toast.text);

test('each toast keeps its own time, and a key replaces its text and restarts it', () => {
  showToast('筛选视图 即将推出', { key: 'soon', duration: 2000 });
  vi.advanceTimersByTime(1500);
  // Without a key the text serves as one, so the second call replaces the first.
  for (const _ of ['told', 'by two']) showToast('已移动 3 张', { duration: 3500 });
  vi.advanceTimersByTime(400);
  showToast('预设 即将推出', { key: 'soon', duration: 2000 });
  expect(texts()).toEqual(['预设 即将推出', '已移动 3 张']);

  // The clock stands at 1900: the replaced toast now ends at 3900, the other at 1500 + 3500 =
  // 5000.
  vi.advanceTimersByTime(1999);
  expect(texts()).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(texts()).toEqual(['已移动 3 张']);
  vi.advanceTimersByTime(1099);
  expect(texts()).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(texts()).toEqual([]);
});
