/** `npm run bench [word ...]`: measures what the words choose, with no other measurement beside it. */
import { createServer } from 'node:net';
import { runSource } from './run-source.mjs';

// One lock for the whole machine, whichever checkout measures; it goes away with its process.
const LOCK_PORT = 47811;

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

await runSource('bench/index.ts', process.argv.slice(2));
lock.close();
