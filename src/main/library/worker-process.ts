import { fork } from 'node:child_process';
import { lowerPriority } from '../lower-priority';
import { SHARED_HEAPS } from '../shared-heaps';

export interface WorkerRequest {
  id: number;
  task: string;
  args: unknown[];
}
export type WorkerReply = { id: number; result: unknown } | { id: number; error: string };

type Tasks = Record<string, (...args: never[]) => Promise<unknown>>;

export type RunTask<T extends Tasks> = <K extends keyof T & string>(
  task: K,
  ...args: Parameters<T[K]>
) => ReturnType<T[K]>;

interface Outstanding {
  request: WorkerRequest;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * Runs tasks side by side in one reused process, behind what the user waits for. When a task brings the
 * process down, all that ran beside it run again, each alone, so that only the one at fault fails.
 */
export function createWorkerProcess<T extends Tasks>(program: string, threads: number): RunTask<T> {
  let shared: ReturnType<typeof start> | null = null;
  let lastId = 0;
  let suspects = Promise.resolve();

  function start(onCrash: (lost: Outstanding[]) => void) {
    const child = fork(program, {
      serialization: 'advanced',
      execArgv: [],
      env: {
        ...process.env,
        // Many photos at once, each on one thread, are faster than one photo on many.
        UV_THREADPOOL_SIZE: String(threads),
        VIPS_CONCURRENCY: '1',
        ...SHARED_HEAPS,
      },
    });
    const outstanding = new Map<number, Outstanding>();
    // It must not keep this process alive.
    child.unref();
    child.channel?.unref();
    lowerPriority(child);
    child.on('message', (message) => {
      const reply = message as WorkerReply;
      const waiting = outstanding.get(reply.id);
      outstanding.delete(reply.id);
      if ('error' in reply) waiting?.reject(new Error(reply.error));
      else waiting?.resolve(reply.result);
    });
    let ended = false;
    const end = () => {
      if (ended) return;
      ended = true;
      onCrash([...outstanding.values()]);
    };
    child.on('exit', end);
    child.on('error', end);
    return {
      run(task: Outstanding) {
        outstanding.set(task.request.id, task);
        child.send(task.request);
      },
      stop: () => child.kill(),
    };
  }

  function run(task: Outstanding) {
    shared ??= start((lost) => {
      shared = null;
      if (lost.length > 0) console.error(`[library] a worker process ended during ${lost.length} task(s)`);
      for (const other of lost) suspects = suspects.then(() => runAlone(other));
    });
    shared.run(task);
  }

  function runAlone(task: Outstanding): Promise<void> {
    return new Promise((done) => {
      const worker = start(([lost]) => {
        lost?.reject(new Error('读取时出现严重错误，文件可能已损坏'));
        done();
      });
      const settled =
        <V>(settle: (value: V) => void) =>
        (value: V) => {
          settle(value);
          worker.stop();
        };
      worker.run({ ...task, resolve: settled(task.resolve), reject: settled(task.reject) });
    });
  }

  return (task, ...args) =>
    new Promise((resolve, reject) => {
      run({ request: { id: ++lastId, task, args }, resolve, reject });
    }) as ReturnType<T[typeof task]>;
}
