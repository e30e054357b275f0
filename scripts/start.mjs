import { setUp } from './setup.mjs';

await setUp();
await import('../out/main/index.js');
