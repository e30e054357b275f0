/** Measures what JPEG exports lose at several qualities and reports it as JSON. */
import { runSource } from './run-source.mjs';

await runSource('bench/reports/export-jpeg.ts');
