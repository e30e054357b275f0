/** Uses Node alone. */
import { execFile } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';

const execute = promisify(execFile);

/** Unpacks a package such as "name@1.2.3" below the folder, and answers where. Nothing of it runs. */
export async function fetchNpmPackage(name, within) {
  const folder = mkdtempSync(join(within, 'package-'));
  // Without a network, the start must not wait for long.
  const patience = ['--fetch-retries=1', '--fetch-retry-mintimeout=500', '--fetch-timeout=60000'];
  const quiet = ['--loglevel=error', '--ignore-scripts'];
  const { stdout } = await execute('npm', ['pack', name, ...quiet, ...patience], {
    cwd: folder,
    shell: process.platform === 'win32',
  });
  await execute('tar', ['-xzf', stdout.trim().split('\n').at(-1)], { cwd: folder });
  return join(folder, 'package');
}
