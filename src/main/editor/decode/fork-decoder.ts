import { fork, type ChildProcess } from 'node:child_process';
import { SHARED_HEAPS } from '../../shared-heaps';

/** Where the program finds the shared frames. */
export const FRAMES_FD = 4;

/** Starts a program that decodes photos. */
export function forkDecoder(program: string, framesFd: number): ChildProcess {
  const child = fork(program, {
    serialization: 'advanced',
    execArgv: [],
    stdio: ['ignore', 'inherit', 'inherit', 'ipc', framesFd],
    // Large pages: a decode spends up to half of its time on fresh memory. Other systems don't know the setting.
    env: { ...process.env, GLIBC_TUNABLES: 'glibc.malloc.hugetlb=1', ...SHARED_HEAPS },
  });
  // It must not keep this process alive.
  child.unref();
  child.channel?.unref();
  return child;
}
