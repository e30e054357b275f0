/*
 * Checks on the real disk that keepToUser ends at mode 0o700 both for a nested folder it has to
 * create and for one that already stands open at 0o755.
 */
import { chmod, mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { keepToUser } from './folders';

test.skipIf(process.platform === 'win32')(
  'a folder is closed to other users, whether it is new or not',
  async () => {
    const old = await mkdtemp(join(tmpdir(), 'pellux-folder-'));
    await chmod(old, 0o755);
    for (const folder of [join(old, 'new', 'cache'), old]) {
      await keepToUser(folder);
      expect((await stat(folder)).mode & 0o777).toBe(0o700);
    }
    await rm(old, { recursive: true });
  },
);
