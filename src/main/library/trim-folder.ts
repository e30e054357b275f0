import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Removes the files that were used longest ago, until those left are no larger than `maxBytes` together. */
export async function trimFolder(folder: string, maxBytes: number): Promise<void> {
  const files = [];
  let total = 0;
  // One after the other: whatever else this process does goes first.
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const file = await stat(path).catch(() => null);
    if (!file?.isFile()) continue;
    files.push({ path, size: file.size, usedAt: file.atimeMs });
    total += file.size;
  }
  files.sort((a, b) => a.usedAt - b.usedAt);
  for (const { path, size } of files) {
    if (total <= maxBytes) return;
    await rm(path, { force: true });
    total -= size;
  }
}
