/** `npm run bench [word ...]`: measures what the words choose, with no other measurement beside it. */
import { createServer } from 'node:net';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

// One lock for the whole machine, whichever checkout measures; it goes away with its process.
const LOCK_PORT = 47811;

setUp();
const { runnerImport } = await import('vite');
const lock = createServer();
const locked = () =>
  new Promise((resolve) => {
    lock.removeAllListeners();
    lock.once('error', () => resolve(false));
    lock.listen(LOCK_PORT, '127.0.0.1', () => resolve(true));
  });
if (!(await locked())) {
  console.log('Waiting for another measurement to end');
  do await new Promise((resolve) => setTimeout(resolve, 500));
  while (!(await locked()));
}

const { module } = await runnerImport(join(root, 'bench/index.ts'), {
  root,
  configFile: false,
  logLevel: 'warn',
});
await module.run(process.argv.slice(2));
lock.close();
