import { fork, type ChildProcess } from 'node:child_process';

/** Where the program finds the first of the shared frames. */
export const FRAMES_FD = 4;

/** Large pages: a full decode spends up to half of its time on fresh memory. Other systems don't know the setting. */
export const LARGE_PAGES = { GLIBC_TUNABLES: 'glibc.malloc.hugetlb=1' };

/**
 * On Linux, each thread would keep the memory of the largest photos it has read, all day long. With two heaps for
 * all threads, half as much stays, and no decode is slower.
 */
const SHARED_HEAPS = { MALLOC_ARENA_MAX: '2' };

/** Starts a program that shares frames with this process. */
export function forkProgram(program: string, frameFds: number[], env: NodeJS.ProcessEnv): ChildProcess {
  const child = fork(program, {
    serialization: 'advanced',
    execArgv: [],
    stdio: ['ignore', 'inherit', 'inherit', 'ipc', ...frameFds],
    env: { ...process.env, ...SHARED_HEAPS, ...env },
  });
  // It must not keep this process alive.
  child.unref();
  child.channel?.unref();
  return child;
}
