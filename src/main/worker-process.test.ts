import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createWorkerProcess } from './worker-process';

const root = join(import.meta.dirname, '../..');
let folder: string;
let program: string;

/** As the program below answers them. */
interface Tasks extends Record<string, (...args: never[]) => Promise<unknown>> {
  wait(value: number, ms?: number): Promise<{ value: number; threads: string; process: number }>;
  crash(): Promise<never>;
  fail(): Promise<never>;
  stall(): Promise<never>;
  holdUpAll(): Promise<never>;
  count(): Promise<never>;
  crashWith(picture: Float32Array): Promise<never>;
  invert(picture: { samples: Float32Array }): Promise<{ plane: Float32Array }>;
}

beforeAll(async () => {
  // Inside the project, where it finds the image engine.
  await mkdir(join(root, '.cache'), { recursive: true });
  folder = await mkdtemp(join(root, '.cache/worker-'));
  await build({
    root,
    configFile: false,
    logLevel: 'warn',
    build: {
      outDir: folder,
      emptyOutDir: false,
      ssr: 'src/main/worker-process.ts',
      rollupOptions: { external: [/^#pellux-native$/], output: { entryFileNames: 'host.mjs' } },
    },
  });
  program = join(folder, 'program.mjs');
  await writeFile(
    program,
    `import { setTimeout as sleep } from 'node:timers/promises';
    import { serveTasks } from './host.mjs';
    serveTasks({
      wait: (value, ms = 100) => sleep(ms, { value, threads: process.env.UV_THREADPOOL_SIZE, process: process.pid }),
      crash: async () => process.kill(process.pid, 'SIGKILL'),
      crashWith: async () => process.kill(process.pid, 'SIGKILL'),
      fail: async () => { throw Object.assign(new Error('refused'), { code: 'NO' }); },
      stall() { this.report(0); return new Promise(() => {}); },
      holdUpAll: async () => { for (;;); },
      async count() {
        for (let i = 0; !this.signal.aborted; i++) { this.report(i); await sleep(10); }
        throw new Error('aborted');
      },
      invert: async ({ samples }) => ({ plane: samples.map((value) => 1 - value) }),
    });`,
  );
});
afterAll(() => rm(folder, { recursive: true }));

const start = (threads: number) => createWorkerProcess(program, {} as Tasks, { threads });

test('a task that brings the process down fails alone', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const run = start(4);
  const results = await Promise.allSettled([
    run('wait', [1]),
    run('crash', []),
    run('wait', [2]),
    run('fail', []),
  ]);
  expect(results).toMatchObject([
    { value: { value: 1, threads: '4' } },
    { reason: { code: 'WORKER_CRASHED', message: expect.stringContaining('损坏') } },
    { value: { value: 2 } },
    { reason: { code: 'NO', message: 'refused' } },
  ]);
  expect(await run('wait', [3])).toMatchObject({ value: 3 });
});

test('the time of a task begins with its own work', async () => {
  const run = start(1);
  const results = [1, 2, 3].map((value) => run('wait', [value, 800], { timeoutMs: 2000 }));
  expect(await Promise.all(results)).toMatchObject([{ value: 1 }, { value: 2 }, { value: 3 }]);
});

test.each(['stall', 'holdUpAll'])(
  'of those side by side, only the one that hangs fails: %s',
  async (hang) => {
    const run = start(2);
    const beside = run('wait', [1, 1000], { timeoutMs: 1500 });
    await expect(run(hang, [], { timeoutMs: 1500 })).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED' });
    expect(await beside).toMatchObject({ value: 1 });
    expect(await run('wait', [2])).toMatchObject({ value: 2 });
  },
);

test('a slow task keeps its process while its caller is patient, and one that hangs still ends', async () => {
  const run = start(1);
  const { process: first } = await run('wait', [0]);
  const isPatient = (spentMs: number) => spentMs < 2000;
  expect(await run('wait', [1, 700], { timeoutMs: 200, isPatient })).toMatchObject({ process: first });
  await expect(run('stall', [], { timeoutMs: 200, isPatient })).rejects.toMatchObject({
    code: 'DEADLINE_EXCEEDED',
  });
});

test('nobody waits for an aborted task, and its process ends unless others need it', async () => {
  const run = start(2);
  const { process: first } = await run('wait', [0]);
  const beside = run('wait', [1, 2500]);
  const stallAndAbort = () => {
    const unwanted = new AbortController();
    const options = { signal: unwanted.signal, onReport: () => unwanted.abort() };
    return [run('stall', [], options), run('crash', [], options)];
  };
  for (const task of stallAndAbort()) await expect(task).rejects.toThrow('aborted');
  expect(await beside).toMatchObject({ value: 1, process: first });

  for (const task of stallAndAbort()) await expect(task).rejects.toThrow('aborted');
  expect((await run('wait', [4])).process).not.toBe(first);
});

test('a task that is aborted on its way does not run', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const run = start(1);
  const { process: first } = await run('wait', [0]);
  const unwanted = new AbortController();
  const aborted = run('crashWith', [new Float32Array(10_000_000)], { signal: unwanted.signal });
  unwanted.abort();
  await expect(aborted).rejects.toThrow('aborted');
  expect((await run('wait', [1])).process).toBe(first);
});

test('a task tells how it goes on, and ends when nobody waits for it', async () => {
  const run = start(1);
  const { process: first } = await run('wait', [0]);
  const unwanted = new AbortController();
  const reports: unknown[] = [];
  const counted = run('count', [], {
    signal: unwanted.signal,
    onReport: (report) => reports.push(report) === 3 && unwanted.abort(),
  });
  await expect(counted).rejects.toThrow('aborted');
  // Its place is free at once, in the same process.
  expect((await run('wait', [1])).process).toBe(first);
  expect(reports.slice(0, 3)).toEqual([0, 1, 2]);
});

test('pictures and planes arrive as they were sent, side by side', async () => {
  const run = start(2);
  const length = 1_000_000;
  const values = [0.25, 0.5, 0.75];
  const answers = await Promise.all(
    values.map((value) => run('invert', [{ samples: new Float32Array(length).fill(value) }])),
  );
  answers.forEach(({ plane }, i) => {
    expect(plane).toHaveLength(length);
    expect(plane.every((value) => value === 1 - values[i])).toBe(true);
  });
});

test('a process without work ends, and the next task starts another one', async () => {
  const run = createWorkerProcess(program, {} as Tasks, { threads: 1, restMs: 200 });
  const first = await run('wait', [1]);
  expect((await run('wait', [2])).process).toBe(first.process);
  const isThere = () => {
    try {
      return process.kill(first.process, 0);
    } catch {
      return false;
    }
  };
  await vi.waitFor(() => expect(isThere()).toBe(false));
  expect((await run('wait', [3])).value).toBe(3);
});
