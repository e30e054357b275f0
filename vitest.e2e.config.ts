import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // What a test provokes, such as refusals, is told only where it fails.
    silent: 'passed-only',
    include: ['tests/**/*.test.ts'],
    setupFiles: 'tests/support/patient-waits.ts',
    // The real application starts and works in each of them, on machines that may be busy.
    testTimeout: 480_000,
    hookTimeout: 240_000,
    maxWorkers: 3,
  },
});
