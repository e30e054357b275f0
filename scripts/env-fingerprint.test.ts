/*
 * Runs the fingerprint script as a child process, since it reads its settings while it loads, and
 * checks the JSON it prints. ' On ' turns parity mode on despite its spaces and capital, while
 * 'yes' doesn't.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test.each([
  [{ PELLUX_PARITY_MODE: ' On ' }, true, '1 (parity mode 注入)'],
  [{ PELLUX_PARITY_MODE: 'yes', PELLUX_CORE_THREADS: '4' }, false, '4'],
])('what the application will do with %j', async (env, parityModeActive, effectiveCoreThreads) => {
  const program = join(import.meta.dirname, 'env-fingerprint.mjs');
  // A browser that isn't there is told as such, and the rest as usual.
  const started = promisify(execFile)(process.execPath, [program, '--json'], {
    env: { ...process.env, PELLUX_CORE_THREADS: undefined, PELLUX_BROWSER: 'no-browser', ...env },
  });
  const { parity, toolchain, native } = JSON.parse((await started).stdout) as Record<string, object>;
  // Spreading env also checks that the settings are recorded as given, spaces included.
  expect(parity).toMatchObject({ ...env, parityModeActive, effectiveCoreThreads });
  expect(toolchain).toMatchObject({ shell: null });
  expect(native).toMatchObject({ addon: { hasLibRaw: true } });
});
