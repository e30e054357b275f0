/**
 * `npm run faults [rounds] [seed] [word]`: works as a photographer would, while processes end, the network is cut,
 * the disk is full or a model file is missing, and tells what was lost or wrong after that. The same seed makes the
 * same choices; of the faults, only those come whose names have the word.
 */
import { runSource } from './run-source.mjs';

await runSource('scripts/faults/run.ts', process.argv.slice(2), '.cache/faults');
