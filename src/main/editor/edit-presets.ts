/*
 * Handles the requests to list, read, save and delete edit presets, which lie as JSON files in one
 * folder. The id is both the file's name and the key for sorting. Saving and reading share one
 * check of the preset's shape, and ids that come from a caller are checked before they become a
 * path.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { presetName, type EditPreset, type NewEditPreset } from '#shared/edit-preset-types';
import { parseGeometry } from '#shared/editor-types';
import { isRecord } from '#shared/is-record';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';

const EXTENSION = '.json';

/** Each preset is a file of its own, named after its id. */
export function editPresetHandlers(folder: string) {
  // Joins without checking: an id from a caller has to pass isPresetId first.
  const fileOf = (presetId: string) => join(folder, presetId + EXTENSION);

  return {
    async 'editor:listEditPresets'() {
      const names = existsSync(folder) ? await readdir(folder) : [];
      // An id begins with the time, so that the oldest comes first.
      const ids = names
        .filter((name) => name.endsWith(EXTENSION))
        .map((name) => name.slice(0, -EXTENSION.length));
      // Sorting as text is sorting by time while Date.now() has thirteen digits, which it does
      // until 2286. Promise.all keeps that order, whichever file is read first.
      const presets = await Promise.all(
        ids.sort().map((id) =>
          readPreset(fileOf(id), id).catch((error: unknown) => {
            console.warn('[editor] an edit preset could not be read:', id, error);
            return null;
          }),
        ),
      );
      // Null stands for a preset that failed to load, and also for one deleted between listing and
      // reading.
      return presets.filter((preset) => preset !== null);
    },
    'editor:readEditPreset': async (presetId) =>
      isPresetId(presetId) ? readPreset(fileOf(presetId), presetId) : null,
    async 'editor:saveEditPreset'(preset) {
      if (!isNewPreset(preset)) throw new Error('unusable edit preset');
      const id = `${Date.now()}-${randomUUID()}`;
      // The id and the name follow the spread, so they win over whatever the caller sent under
      // those keys.
      await replaceFile(fileOf(id), JSON.stringify({ ...preset, id, name: presetName(preset.name) }));
    },
    async 'editor:deleteEditPreset'(presetId) {
      // An id of another shape is passed over in silence; force does the same for a file that is
      // already gone.
      if (isPresetId(presetId)) await rm(fileOf(presetId), { force: true });
    },
  } satisfies Partial<RequestHandlers>;
}

/** Letters, digits, "-" and "_" never lead out of the folder. */
const isPresetId = (presetId: unknown) => typeof presetId === 'string' && /^[\w-]+$/.test(presetId);

/** Null when there is none. */
async function readPreset(file: string, id: string): Promise<EditPreset | null> {
  const content = await readIfThere(file);
  if (!content) return null;
  const preset: unknown = JSON.parse(content.toString());
  // Thrown like a parse error: the list catches both for each preset, while a single read passes
  // them on to its caller.
  if (!isNewPreset(preset)) throw new Error('the file holds no edit preset');
  const { geometry } = preset;
  // The id comes from the file's name, even if the content holds another. Geometry is parsed only
  // where there is some, so a preset without it gains no such key.
  return { ...preset, id, ...(geometry && { geometry: parseGeometry(geometry) }) };
}

const isNewPreset = (preset: unknown): preset is NewEditPreset =>
  isRecord(preset) &&
  typeof preset.name === 'string' &&
  Array.isArray(preset.categories) &&
  isRecord(preset.params) &&
  (preset.geometry === undefined || isRecord(preset.geometry));
