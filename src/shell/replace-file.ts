import { randomUUID } from 'node:crypto';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Whenever the machine stops, the file holds either the old content or the new one. */
export async function replaceFile(
  file: string,
  content: string | Uint8Array,
  { mode }: { mode?: number } = {},
) {
  await mkdir(dirname(file), { recursive: true });
  // Not after the file's own name, which may be as long as a name can be.
  const temporary = join(dirname(file), `${randomUUID()}.tmp`);
  try {
    const handle = await open(temporary, 'wx', mode);
    try {
      await handle.writeFile(content);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
