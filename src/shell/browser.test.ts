import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

const FATAL = '[1:1:FATAL:sandbox/linux/suid/client/setuid_sandbox_host.cc:172] ';

test.skipIf(process.platform === 'win32').each([
  [`${FATAL}The SUID sandbox helper binary was found, but is not configured correctly.`, 'chromium-sandbox'],
  ['[1:1:FATAL:zygote_host_impl_linux.cc:128] No usable sandbox! If this is a Debian', 'chromium-sandbox'],
  ['cannot open display', '浏览器没有启动。'],
])('a browser that ends at once with "%s" names what is missing', async (words, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-browser-'));
  const program = join(folder, 'browser');
  const trace = `for i in $(seq 200); do echo "#$i 0x55d0c0a8b0f2 (/usr/lib/chromium/chromium)" >&2; done`;
  writeFileSync(program, `#!/bin/sh\necho '${words}' >&2\n${trace}\nkill -TRAP $$\n`, { mode: 0o755 });
  vi.stubEnv('PELLUX_BROWSER', program);
  vi.stubEnv('PELLUX_HEADLESS', '1');
  const { attachToPage, startBrowser } = await import('./browser');
  const browser = await startBrowser('http://127.0.0.1/', { width: 800, height: 600 });
  await expect(attachToPage(browser, new Promise(() => {}))).rejects.toThrow(expected);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
