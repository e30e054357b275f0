import { setMaxListeners } from 'node:events';
import { basename } from 'node:path';
import { decodeMessage, encodeMessage } from '#shared/bridge/codec';
import { MIB } from '#shared/byte-units';
import { errorOf, failureOf, type Failure } from '#shared/error-message';
import { joinBytes } from '#shared/join-bytes';
import { createFrameExchange, readParts, writeParts } from './editor/decode/frame-exchange';
import { FRAMES_FD, forkProgram, LARGE_PAGES } from './fork-program';
import { lowerPriority } from './lower-priority';

type Tasks = Record<string, (...args: never[]) => unknown>;

interface TaskOptions {
  /** Whoever aborts no longer waits; what has begun has a moment to end by itself. */
  signal?: AbortSignal;
  /** From the start of the task's own work. */
  timeoutMs?: number;
  /** Asked whenever that time is over: true gives the task as much again, as while the whole machine is slow. */
  isPatient?: (spentMs: number) => boolean;
  /** Hears how the task goes on. */
  onReport?: (report: unknown) => void;
}

/** The `this` of a running task that wants to know of whoever waits for it. */
export interface TaskCall {
  signal?: AbortSignal;
  /** Takes plain data. */
  report(report: unknown): void;
}

/**
 * Arguments and results are plain data, as over the bridge. Large arrays go by shared memory, and must not change
 * meanwhile.
 */
export type RunTask<T extends Tasks> = <K extends keyof T & string>(
  task: K,
  args: Parameters<T[K]>,
  options?: TaskOptions,
) => Promise<Awaited<ReturnType<T[K]>>>;

interface WorkerOptions {
  /** So many tasks run at once, each on one thread: for many photos, that is faster than one on many threads. */
  threads: number;
  /** For tasks that mostly wait for files: so many of those may be asked for at once. */
  fileThreads?: number;
  /** For what nobody waits for at the screen. */
  background?: boolean;
  /** For tasks that fill much memory at once: the first one is then several times as quick. */
  largePages?: boolean;
  /** After so long without a task it ends, and gives its memory back. */
  restMs?: number;
}

/** The bytes themselves, or how many of them lie in the request's slot of the shared memory. */
type Parcel = Uint8Array | number;
interface Request {
  id: number;
  /** Without one, it only asks whether the program still listens. */
  parcel?: Parcel;
  /** Nobody waits for the task any more. */
  aborted?: true;
}
type Reply = { id: number } & (
  { started: true } | { report: unknown } | { parcel: Parcel } | { failure: Failure }
);

/** Up to here, a message is as quick as the shared memory. */
const MAX_MESSAGE = MIB;
const ABORT_GRACE_MS = 1000;
const LISTENS_WITHIN_MS = 1000;

/**
 * Runs tasks in one reused process. When a task brings it down, all that ran beside it run again, each alone, so
 * that only the one at fault fails. A task that takes too long costs the process as well, and the others run again.
 * Without a program, as when the application runs from its sources, the tasks run here.
 */
export function createWorkerProcess<T extends Tasks>(
  program: string | null,
  tasks: T,
  options: WorkerOptions,
): RunTask<T> {
  const { threads, restMs } = options;
  const start = () => startProcess(program!, options);
  let shared: WorkerProcess | null = null;
  let lastSuspect: Promise<unknown> = Promise.resolve();
  let atWork = 0;
  const waiting: (() => void)[] = [];
  let rest: NodeJS.Timeout | undefined;

  async function run(task: Task): Promise<unknown> {
    clearTimeout(rest);
    if (atWork === threads) await new Promise<void>((resolve) => waiting.push(resolve));
    else atWork++;
    try {
      return await runShared(task);
    } catch (error) {
      if (!(error instanceof ProcessEnded)) throw error;
      // Its place is free meanwhile.
      return runAlone(task);
    } finally {
      const next = waiting.shift();
      if (next) next();
      else if (--atWork === 0 && restMs) rest = setTimeout(() => shared?.end(), restMs).unref();
    }
  }

  async function runShared(task: Task): Promise<unknown> {
    task.signal?.throwIfAborted();
    if (!shared || shared.ended) shared = start();
    try {
      return await shared.run(task);
    } catch (error) {
      if (error instanceof ProcessEnded && !error.byCrash) return runShared(task);
      throw error;
    }
  }

  function runAlone(task: Task): Promise<unknown> {
    const result = lastSuspect.then(async () => {
      task.signal?.throwIfAborted();
      const own = start();
      try {
        return await own.run(task);
      } catch (error) {
        if (!(error instanceof ProcessEnded)) throw error;
        throw errorOf({ message: '读取时出现严重错误，文件可能已损坏', code: 'WORKER_CRASHED' });
      } finally {
        own.end();
      }
    });
    lastSuspect = result.catch(() => {});
    return result;
  }

  async function runHere({ name, args, signal, onReport = () => {} }: Task) {
    const call: TaskCall = { signal, report: onReport };
    return tasks[name].call(call, ...(args as never[]));
  }

  return ((name, args, options = {}) => {
    const task = { name, args, ...options };
    return unlessAborted(options.signal, program ? run(task) : runHere(task));
  }) as RunTask<T>;
}

interface Task extends TaskOptions {
  name: string;
  args: unknown[];
}

class ProcessEnded extends Error {
  constructor(readonly byCrash: boolean) {
    super('the worker process ended');
  }
}

interface Running {
  signal?: AbortSignal;
  onStart(): void;
  onReport?: (report: unknown) => void;
  resolve(parcel: Parcel): void;
  reject(error: Error): void;
}

type WorkerProcess = ReturnType<typeof startProcess>;

function startProcess(
  program: string,
  { threads, fileThreads = threads, background, largePages }: WorkerOptions,
) {
  const frames = createFrameExchange(threads);
  const child = forkProgram(program, frames.fds, {
    UV_THREADPOOL_SIZE: String(fileThreads),
    VIPS_CONCURRENCY: '1',
    ...(largePages && LARGE_PAGES),
  });
  if (background) lowerPriority(child);

  const running = new Map<number, Running>();
  let ended: ProcessEnded | null = null;

  function end(byCrash = false) {
    if (!ended) {
      if (byCrash && running.size > 0)
        console.error(`[worker] ${basename(program)} ended during ${running.size} task(s)`);
      ended = new ProcessEnded(byCrash);
      frames.close();
      child.kill('SIGKILL');
    }
    for (const task of running.values()) task.reject(ended);
  }
  child.on('exit', () => end(true));
  child.on('error', () => end(true));
  child.on('message', (message) => {
    const reply = message as Reply;
    const task = running.get(reply.id);
    if ('started' in reply) task?.onStart();
    else if ('report' in reply) task?.onReport?.(reply.report);
    else if ('failure' in reply) task?.reject(errorOf(reply.failure));
    else task?.resolve(reply.parcel);
  });

  const listens = () =>
    new Promise<boolean>((resolve) => {
      setTimeout(resolve, LISTENS_WITHIN_MS, false);
      child.once('message', () => resolve(true));
      child.send({ id: -1 } satisfies Request, () => {});
    });

  return {
    get ended() {
      return ended !== null;
    },
    end,
    async run({ name, args, signal, timeoutMs, isPatient, onReport }: Task): Promise<unknown> {
      const id = frames.take();
      const timers: NodeJS.Timeout[] = [];
      let isLate = false;
      const onAbort = () => {
        child.send({ id, aborted: true } satisfies Request, () => {});
        const endUnwanted = () => {
          if ([...running.values()].every((task) => task.signal?.aborted)) end();
        };
        timers.push(setTimeout(endUnwanted, ABORT_GRACE_MS));
      };
      try {
        const parcel = await pack(frames.fds[id], [name, args]);
        signal?.throwIfAborted();
        signal?.addEventListener('abort', onAbort);
        const answer = await new Promise<Parcel>((resolve, reject) => {
          const onLate = async () => {
            // Another one may be holding up all of them.
            const isAtFault = running.size === 1 || (await listens());
            if (running.get(id) !== entry) return;
            isLate = isAtFault;
            end(!isAtFault);
          };
          const watch = (spentMs: number) => {
            if (!timeoutMs) return;
            const onTime = () => (isPatient?.(spentMs + timeoutMs) ? watch(spentMs + timeoutMs) : onLate());
            timers.push(setTimeout(onTime, timeoutMs));
          };
          const onStart = () => watch(0);
          const entry = { signal, onStart, onReport, resolve, reject };
          running.set(id, entry);
          child.send({ id, parcel } satisfies Request, (error) => error && end(true));
        });
        return await unpack(frames.fds[id], answer);
      } catch (error) {
        if (isLate) throw errorOf({ message: '处理时间过长', code: 'DEADLINE_EXCEEDED' });
        throw ended ?? error;
      } finally {
        signal?.removeEventListener('abort', onAbort);
        timers.forEach(clearTimeout);
        running.delete(id);
        frames.release(id);
      }
    },
  };
}

/** The program's own end. */
export function serveTasks(tasks: Tasks) {
  const run = tasks as Record<string, (...args: unknown[]) => Promise<unknown>>;
  // The application may have ended meanwhile.
  const send = (reply: Reply) => process.send!(reply, undefined, undefined, () => {});
  const aborts = new Map<number, AbortController>();
  process.on('disconnect', () => process.exit());
  process.on('message', async (message) => {
    const { id, parcel, aborted } = message as Request;
    if (aborted) return aborts.get(id)?.abort();
    if (!parcel) return send({ id, started: true });
    const abort = new AbortController();
    aborts.set(id, abort);
    const call: TaskCall = { signal: abort.signal, report: (report) => send({ id, report }) };
    try {
      const [name, args] = (await unpack(FRAMES_FD + id, parcel)) as [string, unknown[]];
      abort.signal.throwIfAborted();
      send({ id, started: true });
      send({ id, parcel: await pack(FRAMES_FD + id, await run[name].call(call, ...args)) });
    } catch (error) {
      send({ id, failure: failureOf(error) });
    }
  });
}

async function pack(fd: number, value: unknown): Promise<Parcel> {
  const parts = encodeMessage(value);
  const length = parts.reduce((sum, part) => sum + part.byteLength, 0);
  if (length <= MAX_MESSAGE) return joinBytes(parts);
  await writeParts(fd, parts);
  return length;
}

async function unpack(fd: number, parcel: Parcel): Promise<unknown> {
  return decodeMessage(
    typeof parcel === 'number' ? await readParts(fd, parcel) : new Uint8Array(parcel).buffer,
  );
}

function unlessAborted<T>(signal: AbortSignal | undefined, result: Promise<T>): Promise<T> {
  if (!signal) return result;
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason as Error);
    // One may end hundreds of tasks.
    setMaxListeners(0, signal);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    result.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
