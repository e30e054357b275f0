import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [vue()],
  test: {
    // What a test provokes, such as refusals, is told only where it fails.
    silent: 'passed-only',
    include: ['src/**/*.test.ts', 'native/**/*.test.ts', 'scripts/**/*.test.ts'],
    setupFiles: 'tests/support/patient-waits.ts',
    // Some start processes of their own, on a machine that may be busy.
    testTimeout: 240_000,
    hookTimeout: 240_000,
  },
});
