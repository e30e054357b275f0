import { readdirSync, readFileSync } from 'node:fs';
import { defineConfig } from 'vitest/config';

/** An installed application has its album service built in, so what brings its own can't run against one. */
function bringsAlbumService(test: string): boolean {
  return readFileSync(test, 'utf8').includes('support/album-service');
}
const endToEnd = readdirSync('tests/e2e').map((name) => `tests/e2e/${name}`);

export default defineConfig({
  test: {
    // What a test provokes, such as refusals, is told only where it fails.
    silent: 'passed-only',
    include: ['tests/**/*.test.ts'],
    exclude: process.env.PELLUX_TEST_PROGRAM ? endToEnd.filter(bringsAlbumService) : [],
    setupFiles: ['tests/support/patient-waits.ts', 'tests/support/closed-pictures.ts'],
    // The real application starts and works in each of them, on machines that may be busy.
    testTimeout: 480_000,
    hookTimeout: 240_000,
    maxWorkers: 3,
  },
});
