import { join } from 'node:path';
import { openDesktopShell } from '../../../src/shell';

/** A small application: it echoes the page's messages and serves both kinds of scheme requests. */
const shell = await openDesktopShell({ name: 'pellux-shell-test', title: 'Shell test' });
const folder = import.meta.dirname;

const window = await shell.openWindow({
  title: 'Shell test',
  page: join(folder, 'index.html'),
  preload: join(folder, 'preload.js'),
  width: 1280,
  height: 800,
  storage: {
    file: join(shell.folders.data, 'page-storage.json'),
    secretKeys: ['secret'],
    encrypt: (value) => Buffer.from(value).toString('base64'),
    decrypt: (stored) => Buffer.from(stored, 'base64').toString(),
  },
  settings: { greeting: '你好' },
});
window.connection.onMessage((message) => window.connection.send([new Uint8Array(message)]));
