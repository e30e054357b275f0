import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['tests/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    maxWorkers: 3,
    // Polls wait for the real application, on machines that may be busy.
    expect: { poll: { timeout: 15_000 } },
  },
});
