/** `npm run pack -- [--win|--mac|--linux] [--x64|--arm64] [--dir]`: makes the packages that users install. */
import { runSource } from './run-source.mjs';

await runSource('scripts/pack/index.ts', process.argv.slice(2));
