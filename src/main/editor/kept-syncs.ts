import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { errorCode } from '#shared/error-message';
import { validatePhotoId } from '#shared/ipc-validators';
import { isRecord } from '#shared/is-record';
import type { KeptSync } from '#shared/kept-sync';
import { flushNames } from '#shell/flush-names';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
import { rename } from '#shell/rename';
import { inTurn } from '../file-turns';

/** What was told as done to thousands of photos, and may not have reached all their files when the machine stops. */
export function keptSyncHandlers(folder: string) {
  const fileOf = (id: string) => {
    const checked = validatePhotoId(id);
    if (!checked.ok) throw new Error('unusable id of a sync');
    return join(folder, `${checked.value}.json`);
  };
  return {
    'editor:keepSync': async (sync) => {
      const file = fileOf(sync.id);
      return inTurn(file, () => replaceFile(file, JSON.stringify(sync)));
    },
    'editor:endSync': async (id) => {
      const file = fileOf(id);
      await inTurn(file, () => rm(file, { force: true }));
      // The photos' edits name it no longer after this: it must not come back.
      await flushNames(folder);
    },
    async 'editor:keptSyncs'() {
      const names = await readdir(folder).catch((error) => {
        if (errorCode(error) !== 'ENOENT') throw error;
        return [];
      });
      const files = names.filter((name) => /^[\w-]+\.json$/.test(name)).map((name) => join(folder, name));
      const syncs = await Promise.all(files.map((file) => inTurn(file, () => read(file))));
      return syncs.filter((sync) => sync !== null).sort((a, b) => a.number - b.number);
    },
  } satisfies Partial<RequestHandlers>;
}

async function read(file: string): Promise<KeptSync | null> {
  const content = await readIfThere(file);
  if (!content) return null;
  try {
    const sync: unknown = JSON.parse(content.toString());
    if (isSync(sync)) return sync;
  } catch {
    // It is none either.
  }
  const aside = `${file}.unreadable-${Date.now()}`;
  console.error(`[editor] a sync that could not be read was kept as ${aside}`);
  await rename(file, aside);
  return null;
}

const isSync = (stored: unknown): stored is KeptSync =>
  isRecord(stored) &&
  isRecord(stored.edit) &&
  isRecord(stored.edit.params) &&
  Array.isArray(stored.categories) &&
  Array.isArray(stored.photos);
