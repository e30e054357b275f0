import { fork } from 'node:child_process';

/** Where such a process finds the shared memory. */
export const FRAMES_FD = 4;

/** For work that a damaged photo may bring down. It has `framesFd` in common with this process. */
export function startDecoderProcess(program: string, framesFd: number) {
  const child = fork(program, {
    serialization: 'advanced',
    execArgv: [],
    stdio: ['ignore', 'inherit', 'inherit', 'ipc', framesFd],
    // Large pages: a decoder spends more time on fresh memory than on the picture.
    env: { ...process.env, GLIBC_TUNABLES: 'glibc.malloc.hugetlb=1' },
  });
  // It must not keep this process alive.
  child.unref();
  child.channel?.unref();
  return child;
}
