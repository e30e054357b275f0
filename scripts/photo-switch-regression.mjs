/** Opens photos in bursts and in turn, and fails when another one than the last is open afterwards. */
import { runSource } from './run-source.mjs';

await runSource('bench/reports/photo-switch-regression.ts');
