import { afterEach, expect, test, vi } from 'vitest';
import { localTimeText } from './local-time';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['Asia/Shanghai', '2026-05-01T16:00:00.000Z', '2026-05-02T00:00:00+08:00'],
  ['UTC', '2026-05-02T00:00:00+08:00', '2026-05-01T16:00:00+00:00'],
  ['America/St_Johns', '2026-01-01T02:59:59Z', '2025-12-31T23:29:59-03:30'],
  ['Asia/Shanghai', 'someday', 'someday'],
])('in %s, %s is told as %s', (zone, text, told) => {
  vi.stubEnv('TZ', zone);
  expect(localTimeText(text)).toBe(told);
});
