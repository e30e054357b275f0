import { expect, test, vi } from 'vitest';
import { reportAiFailure } from './report-failure';

test('only work that went on on the CPU is told as such; the log knows every failure by its id', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const error = new Error('Failed to initialize DirectML GPU execution provider');
  const failure = reportAiFailure(error);
  expect(failure.message).not.toContain('已自动改用 CPU');
  expect(log.mock.lastCall).toEqual([expect.stringContaining(failure.diagnosticId), error]);
  expect(reportAiFailure(error, { wentOnOnCpu: true }).message).toContain('已自动改用 CPU');
});
