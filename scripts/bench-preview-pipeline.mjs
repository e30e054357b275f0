/** Renders one photo again and again and reports the times as JSON. Its settings are in the program. */
import { runSource } from './run-source.mjs';

await runSource('bench/reports/preview-pipeline.ts');
