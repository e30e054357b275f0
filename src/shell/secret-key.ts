import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDrivenByTest } from './test-driver';
import { replaceFile } from './replace-file';

const KEY_BYTES = 32;
/** The store may ask its user something first; the application then doesn't wait for it. */
const STORE_TIMEOUT_MS = 5000;

/**
 * From the system's secret store. Where there is none, from a file that only the user can read; once made,
 * that file stays in use.
 */
export async function readSecretKey(name: string, file: string): Promise<Buffer> {
  const kept = await readFile(file).catch(() => null);
  if (kept?.length === KEY_BYTES) return kept;
  const made = randomBytes(KEY_BYTES);
  if (!isDrivenByTest) {
    try {
      return await Promise.race([keyOfStore(name, made), timeout()]);
    } catch (error) {
      console.error('[shell] no use of the secret store:', (error as Error).message);
    }
  }
  await replaceFile(file, made, { mode: 0o600 });
  return made;
}

async function keyOfStore(name: string, made: Buffer): Promise<Buffer> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // The library's other choice on Linux forgets everything when the machine stops.
  const entry = new AsyncEntry(name, 'page-storage', { linux: { store: 'secret-service' } });
  const kept = await entry.getPassword();
  const key = Buffer.from(kept ?? '', 'base64');
  if (key.length === KEY_BYTES) return key;
  await entry.setPassword(made.toString('base64'));
  return made;
}

async function timeout(): Promise<never> {
  await sleep(STORE_TIMEOUT_MS, undefined, { ref: false });
  throw new Error('no answer in time');
}
