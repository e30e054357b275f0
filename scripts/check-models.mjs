/** `npm run models:check`: which AI models are here, and whether they run. */
import { runSource } from './run-source.mjs';

await runSource('scripts/models/check.ts');
