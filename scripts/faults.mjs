/**
 * `npm run faults [rounds] [seed]`: works on a few photos as a photographer would, ends one of the application's
 * processes in each round, and tells what was lost or wrong after that. The same seed makes the same rounds.
 */
import { runSource } from './run-source.mjs';

await runSource('scripts/faults/run.ts', process.argv.slice(2).map(Number), '.cache/faults');
