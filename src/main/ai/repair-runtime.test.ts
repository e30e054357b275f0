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
  const openExternal = vi.fn(async () => {});
  const restart = vi.fn(async () => {});
  const installer = join(folder, `installer-${status}`);
  writeFileSync(installer, `#!/bin/sh\nexit ${status}\n`, { mode: 0o755 });
  const { message } = await repairAiRuntime(installer, { openExternal, restart });
  vi.runAllTimers();
  vi.useRealTimers();
  expect(message).toBe(restarts ? '运行库已安装，应用即将重启' : '运行库安装未完成');
  expect(restart).toHaveBeenCalledTimes(restarts ? 1 : 0);
});

test.each([
  ['win32', 1, '请运行下载的安装程序'],
  // Elsewhere nothing of the system's is missing.
  ['linux', 0, '请重新安装应用'],
] as const)('on %s, %i installer is fetched where the package has none', async (system, fetched, told) => {
  const shell = { openExternal: vi.fn(async () => {}), restart: vi.fn() };
  expect((await repairAiRuntime(join(folder, 'none'), shell, system)).message).toContain(told);
  expect(shell.openExternal).toHaveBeenCalledTimes(fetched);
  expect(shell.restart).not.toHaveBeenCalled();
});
