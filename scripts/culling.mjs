/** `npm run culling [word ...]`: culls bursts made of the photographs whose names hold one of the words, or of all. */
import { runSource } from './run-source.mjs';

await runSource('scripts/culling/count.ts', process.argv.slice(2), '.cache/bursts');
