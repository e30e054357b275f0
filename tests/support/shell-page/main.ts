import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openDesktopShell } from '../../../src/shell';

/** A small application: it serves its schemes, sends the page's messages back and notes how it runs. */
const folder = import.meta.dirname;
const shell = await openDesktopShell({
  name: 'pellux-shell-test',
  title: 'Shell test',
  page: join(folder, 'index.html'),
  windowsProgram: '',
  width: 1280,
  height: 800,
});

const note = (text: string) => appendFile(join(shell.folders.data, 'notes'), `${text}\n`);
await note(`began ${process.pid}`);
shell.onExit(() => note('ended'));
shell.onExit(async () => {
  await sleep(50);
  await note('ending');
});

shell.serveScheme('pellux-thumb', async ({ url }) => ({
  status: 200,
  headers: { 'content-type': 'image/svg+xml' },
  body: `<svg xmlns="http://www.w3.org/2000/svg" width="${url.host.length}" height="1" />`,
}));
shell.serveScheme('pellux-asset', async ({ url }) => {
  if (url.pathname === '/script.js') {
    const body = 'document.documentElement.dataset.script = "ran"';
    return { status: 200, headers: { 'content-type': 'text/javascript' }, body };
  }
  if (url.pathname !== '/empty.wasm') return { status: 404 };
  const body = new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0]);
  return { status: 200, headers: { 'content-type': 'application/wasm' }, body };
});

const window = await shell.openWindow({
  preload: join(folder, 'preload.js'),
  storage: {
    file: join(shell.folders.data, 'page-storage.journal'),
    formerFile: join(shell.folders.data, 'page-storage.json'),
    secretKeys: ['token'],
    encrypt: (value) => Buffer.from(value).toString('base64'),
    decrypt: (stored) => Buffer.from(stored, 'base64').toString(),
  },
  settings: {},
  closeTimeoutMs: 3000,
});
window.connection.onMessage((message) => {
  if (Buffer.from(message).toString() === 'restart') void shell.restart();
  else window.connection.send([new Uint8Array(message)]);
});
