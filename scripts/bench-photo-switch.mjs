/** Times the opening of photos, cold and cached, and reports as JSON. Its settings are in the program. */
import { runSource } from './run-source.mjs';

await runSource('bench/reports/photo-switch.ts');
