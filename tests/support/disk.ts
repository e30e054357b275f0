import { spawnSync } from 'node:child_process';
import { appendFile, rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';

/** A small disk of its own at the folder, which only root can make: null for anybody else. */
export function mountDisk(folder: string, megabytes: number) {
  const options = ['-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', folder];
  if (spawnSync('mount', options).status !== 0) return null;
  const filler = join(folder, 'filler');
  return {
    /** To the last byte, and again what has become free since. */
    async fill() {
      const { bavail, bsize } = await statfs(folder);
      await appendFile(filler, Buffer.alloc(bavail * bsize)).catch(() => {});
    },
    makeRoom: () => rm(filler, { force: true }),
    /** Helpers of the application may still be ending, with files open there. */
    unmount: () => void spawnSync('umount', ['--lazy', folder]),
  };
}
