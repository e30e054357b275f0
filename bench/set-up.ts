import { execFileSync } from 'node:child_process';
import type { Benchmark } from './measure';

const RUNS = 5;

/** What each start and each test run waits for when nothing has changed. */
export const setUp: Benchmark = {
  name: 'set-up',
  title: 'Set-up',
  async measure() {
    const values = Array.from({ length: RUNS }, () => {
      const start = performance.now();
      execFileSync(process.execPath, ['--eval', `import('./scripts/setup.mjs').then((m) => m.setUp())`]);
      return performance.now() - start;
    });
    return [{ what: 'nothing changed', unit: 'ms', values, goal: { at: 'max', value: 1000 } }];
  },
};
