import { createHash, randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseGeometry } from '#shared/editor-types';
import { errorCode } from '#shared/error-message';
import { isRecord } from '#shared/is-record';
import type { BrushMask, ManualMask } from '#shared/local-adjustment';
import { hydratePersistedLayers } from '#shared/layered-color-grade';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { photoIdForPath } from '#shared/photo-id';
import { BODY_SLIM_DEFAULTS, FACE_RESHAPE_DEFAULTS } from '#shared/process-params';
import { normalizeParamsForReshapeReplay } from '#shared/reshape-engine';
import { flushNames } from '#shell/flush-names';
import type { ShellFolders } from '#shell/port';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
import { defaultProcessParams } from '#pellux-native';
import { rename } from '#shell/rename';
import { asideOf } from '../aside';
import { inTurn } from '../file-turns';

export const photoEditFolder = ({ data }: Pick<ShellFolders, 'data'>) => join(data, 'photo-edits');

const photoEditFile = (folder: string, photoId: string) => join(folder, `${photoId}.json`);

/**
 * How the last reading of each file ended. What could not be read must not be written over, even if it can be
 * read again by then: the page goes on without it.
 */
const readable = new Map<string, boolean>();

export async function writePhotoEdit(folder: string, photoId: string, edit: PersistedPhotoEdit) {
  const text = textOf(edit);
  const file = photoEditFile(folder, photoId);
  return inTurn(file, async () => {
    if (!readable.has(file)) await load(file).catch(() => {});
    if (!readable.get(file)) await setAside(file);
    await replaceFile(file, text);
    readable.set(file, true);
  });
}

const PAINTED = `painted ${randomUUID()}`;
const paintedTexts = new WeakMap<BrushMask, Buffer>();

/** Painted masks are most of an edit, and stand in each of its steps: one that stays is written out once. */
function textOf(edit: PersistedPhotoEdit): Buffer {
  const painted: Buffer[] = [];
  const rest = JSON.stringify(edit, (key, value: ManualMask | undefined) => {
    if (key !== 'manualMask' || value?.kind !== 'brush') return value;
    const text = paintedTexts.get(value) ?? Buffer.from(JSON.stringify(value));
    paintedTexts.set(value, text);
    painted.push(text);
    return PAINTED;
  });
  const parts = rest.split(JSON.stringify(PAINTED)).map((part) => Buffer.from(part));
  return Buffer.concat(parts.flatMap((part, index) => (index > 0 ? [painted[index - 1], part] : [part])));
}

/** Null when the photo has no edit. An edit that can't be read is a failure: it is still there. */
export async function readPhotoEdit(folder: string, photoId: string): Promise<PersistedPhotoEdit | null> {
  const file = photoEditFile(folder, photoId);
  const stored = await inTurn(file, () => load(file));
  return stored && upToDate(stored);
}

/** Looks under the id that earlier versions made of the photo's path, too. */
export async function findPhotoEdit(folder: string, photoId: string, sourcePath?: string) {
  const edit = await readPhotoEdit(folder, photoId);
  return edit ?? (sourcePath ? readPhotoEdit(folder, photoIdForPath(sourcePath)) : null);
}

/**
 * Another photo lies at the path now: an edit that earlier versions have stored under the path becomes that of the
 * photo for which it was made, unless that one has a newer edit. Each project with that photo asks for it in turn.
 */
export async function keepFormerEdit(
  folder: string,
  { from, path, takenAt }: { from: string; path: string; takenAt: string },
) {
  const mark = createHash('sha256').update(`${takenAt} ${path}`).digest('hex').slice(0, 32);
  const former = photoEditFile(folder, `former-${mark}`);
  await rename(photoEditFile(folder, photoIdForPath(path)), former).catch((error) => {
    if (!['ENOENT', 'ENAMETOOLONG'].includes(errorCode(error)!)) throw error;
  });
  const own = photoEditFile(folder, from);
  await inTurn(own, async () => {
    const edit = await readIfThere(former);
    if (edit && !(await readIfThere(own))) await replaceFile(own, edit);
  });
}

export async function deletePhotoEdit(folder: string, photoId: string) {
  const file = photoEditFile(folder, photoId);
  return inTurn(file, async () => {
    await rm(file, { force: true }).catch((error) => {
      // Such as the name that earlier versions would have made of a long path: it was never written.
      if (errorCode(error) !== 'ENAMETOOLONG') throw error;
    });
    await flushNames(folder);
    readable.set(file, true);
  });
}

async function load(file: string): Promise<PersistedPhotoEdit | null> {
  readable.set(file, false);
  const content = await readIfThere(file);
  const edit: unknown = content && JSON.parse(content.toString());
  if (edit !== null && !isEdit(edit)) throw new Error('the file holds no edit');
  readable.set(file, true);
  return edit;
}

/** Of each kind of value that the editor relies on. */
const EXAMPLE = {
  params: {
    ...defaultProcessParams(),
    ...FACE_RESHAPE_DEFAULTS,
    ...BODY_SLIM_DEFAULTS,
    styleLutPath: '',
    localAdjustments: [{ params: {} }],
  },
  undoHistory: [{}],
  undoHistoryV2: [{ params: {} }],
  faceGeoms: [{}],
  awaitedFaces: { places: [{}], otherwise: [{}] },
};

const isEdit = (stored: unknown): stored is PersistedPhotoEdit =>
  isRecord(stored) && isRecord(stored.params) && isLike(stored, EXAMPLE);

/** What is missing will take its default. */
function isLike(stored: unknown, example: unknown): boolean {
  if (Array.isArray(example)) {
    return Array.isArray(stored) && stored.every((item) => isLike(item, example[0]));
  }
  if (!isRecord(example)) return stored === null || typeof stored === typeof example;
  return (
    isRecord(stored) &&
    Object.entries(example).every(([key, part]) => stored[key] == null || isLike(stored[key], part))
  );
}

async function setAside(file: string) {
  const aside = asideOf(file);
  try {
    await rename(file, aside);
    console.error(`[editor] an edit that could not be read was kept as ${aside}`);
  } catch (error) {
    // It was set aside before a write that failed.
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** Edits of older versions look as they did when they were made. */
function upToDate(stored: PersistedPhotoEdit): PersistedPhotoEdit {
  const { params, reshapeEngine } = normalizeParamsForReshapeReplay(stored.params, stored.reshapeEngine);
  const grade = hydratePersistedLayers({ ...stored, params });
  return {
    ...stored,
    geometry: parseGeometry(stored.geometry),
    reshapeEngine,
    params: grade.params,
    manualDelta: grade.manualDelta,
    aiAesthetic: grade.aiAesthetic,
    gradeSchemaVersion: grade.gradeSchemaVersion,
  };
}
