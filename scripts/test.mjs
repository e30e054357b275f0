import { run, setUp } from './setup.mjs';

await setUp();
run('npm', ['run', '--silent', 'check']);
run('npx', ['vitest', 'run']);
run('npx', ['vitest', 'run', '--config', 'vitest.e2e.config.ts']);
