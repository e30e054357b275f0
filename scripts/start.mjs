import { setUp } from './setup.mjs';

setUp();
await import('../out/main/index.js');
