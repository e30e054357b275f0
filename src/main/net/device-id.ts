import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { replaceFile } from '#shell/replace-file';

/** Names this installation to the album service; made at the first start. */
export async function readDeviceId(file: string): Promise<string> {
  const stored = await readFile(file, 'utf8').catch(() => '');
  if (/^[\w-]{36}$/.test(stored)) return stored;
  const made = randomUUID();
  await replaceFile(file, made).catch((error) => console.error('[auth] device id not kept:', error));
  return made;
}
