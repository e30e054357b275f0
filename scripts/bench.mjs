/** `npm run bench [word ...]`: measures what the words choose, with no other measurement beside it. */
import { runSource } from './run-source.mjs';
import { takeTurn } from './take-turn.mjs';

const release = await takeTurn(47811, 'Waiting for another measurement to end');
await runSource('bench/index.ts', process.argv.slice(2));
release();
