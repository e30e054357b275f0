import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { repairAiRuntime } from './repair-runtime';

const folder = mkdtempSync(join(tmpdir(), 'pellux-repair-'));
afterAll(() => rmSync(folder, { recursive: true }));

test.skipIf(process.platform === 'win32').each([
  [0, true],
  // The user refused.
  [66, false],
])('an installer that ends with %i restarts the application: %s', async (status, restarts) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const restart = vi.fn(async () => {});
  const installer = join(folder, `installer-${status}`);
  writeFileSync(installer, `#!/bin/sh\nexit ${status}\n`, { mode: 0o755 });
  const { message } = await repairAiRuntime(installer, restart);
  vi.runAllTimers();
  vi.useRealTimers();
  expect(message).toBe(restarts ? '运行库已安装，应用即将重启' : '运行库安装未完成');
  expect(restart).toHaveBeenCalledTimes(restarts ? 1 : 0);
  expect((await repairAiRuntime(join(folder, 'none'), restart)).message).toContain('请重新安装应用');
});
