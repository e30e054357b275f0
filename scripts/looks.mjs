/** `npm run looks [word ...]`: draws the contact sheets of the sliders and looks that the words choose. */
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

setUp();
const { runnerImport } = await import('vite');
const { module } = await runnerImport(join(root, 'bench/contact-sheets.ts'), {
  root,
  configFile: false,
  logLevel: 'warn',
});
await module.run(process.argv.slice(2), join(root, '.cache/looks'));
