import { execFileSync, spawnSync } from 'node:child_process';
import { rmSync, truncateSync, writeFileSync } from 'node:fs';
import { appendFile, rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { MIB } from '#shared/byte-units';

const succeeds = (command: string, ...args: string[]) => spawnSync(command, args).status === 0;

/** A small disk of its own at the folder, which only root can make: null for anybody else. */
export function mountDisk(folder: string, megabytes: number) {
  const isMounted = succeeds('mount', '-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', folder);
  return isMounted ? diskAt(folder) : null;
}

function diskAt(folder: string) {
  const filler = join(folder, 'filler');
  return {
    /** To the last byte, and again what has become free since. */
    async fill() {
      const { bavail, bsize } = await statfs(folder);
      await appendFile(filler, Buffer.alloc(bavail * bsize)).catch(() => {});
    },
    makeRoom: () => rm(filler, { force: true }),
    /** Helpers of the application may still be ending, with files open there. */
    unmount: () => void succeeds('umount', '--lazy', folder),
  };
}

/** The file system's own way to stop as if the power had gone, without a last flush. Node can't ask for it. */
const SHUT_DOWN = `my $without_flush = pack 'L', 2;
  open my $folder, '<', $ARGV[0] or die $!;
  ioctl $folder, 0x8004587d, $without_flush or die $!`;

/** One that can lose its power, in a file beside the folder. Null where the machine lends no such devices. */
export function mountDiskWithPower(folder: string, megabytes: number) {
  const image = `${folder}.img`;
  const mount = () => succeeds('mount', '-o', 'loop', image, folder);
  writeFileSync(image, '');
  truncateSync(image, megabytes * MIB);
  if (!succeeds('mkfs.ext4', '-q', '-m', '0', image) || !mount()) {
    rmSync(image);
    return null;
  }
  return {
    ...diskAt(folder),
    /** What lies there now survives. */
    flush: () => void succeeds('sync', '--file-system', folder),
    /** What was not flushed is gone, and nothing can be read or written any more. */
    cutPower: () => void execFileSync('perl', ['-e', SHUT_DOWN, folder]),
    async restorePower() {
      for (let tries = 0; !succeeds('umount', folder); tries++) {
        if (tries > 100) throw new Error('files on the disk without power are still open');
        await pause(100);
      }
      if (!mount()) throw new Error('the disk is broken after a power cut');
    },
  };
}
