/** `npm run looks [word ...]`: draws the contact sheets of the sliders and looks that the words choose. */
import { runSource } from './run-source.mjs';

await runSource('scripts/contact-sheets.ts', process.argv.slice(2), '.cache/looks');
