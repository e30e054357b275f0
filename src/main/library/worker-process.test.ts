import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createWorkerProcess } from './worker-process';

// Its six processes start one after the other, behind all other work of the machine.
test('a task that brings the process down fails alone', { timeout: 90_000 }, async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const folder = await mkdtemp(join(tmpdir(), 'pellux-worker-'));
  const program = join(folder, 'worker.mjs');
  await writeFile(
    program,
    `process.on('message', ({ id, task, args: [value] }) => {
      if (task === 'crash') process.kill(process.pid, 'SIGSEGV');
      else if (task === 'fail') process.send({ id, error: 'refused' });
      else setTimeout(() => process.send({ id, result: [value, process.env.UV_THREADPOOL_SIZE] }), 100);
    });`,
  );
  const run = createWorkerProcess<Record<string, (value?: number) => Promise<unknown>>>(program, 3);
  const results = await Promise.allSettled([run('wait', 1), run('crash'), run('wait', 2), run('fail')]);
  expect(results).toEqual([
    { status: 'fulfilled', value: [1, '3'] },
    { status: 'rejected', reason: expect.objectContaining({ message: expect.stringContaining('损坏') }) },
    { status: 'fulfilled', value: [2, '3'] },
    { status: 'rejected', reason: new Error('refused') },
  ]);
  expect(await run('wait', 3)).toEqual([3, '3']);
  await rm(folder, { recursive: true });
});
