/*
 * Checks the store of photo edits, one JSON file for each photo id, on real files in a temporary
 * folder made anew for each test. Edits are written and read through the store's own functions,
 * and the folder is listed or its files are read to see what was left on disk. Damaged edits and
 * those in an earlier form are written by hand, past the store.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { defaultProcessParams } from '#pellux-native';
import { defaultGeometry } from '#shared/editor-types';
import { GRADE_SCHEMA_VERSION, identityManualDelta } from '#shared/layered-color-grade';
import { createLocalAdjustmentLayer } from '#shared/local-adjustment';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { photoIdForPath } from '#shared/photo-id';
import { turnsDone } from '../file-turns';
import {
  deletePhotoEdit,
  findPhotoEdit,
  keepFormerEdit,
  readPhotoEdit,
  writePhotoEdit,
} from './photo-edit-cache';

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'pellux-edits-'))));
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The exposure is set in `manualDelta` alone, while `exposureOf` looks in `params`: the tests thus
 * also show that reading works the params out from the layers.
 */
const editWith = (exposure: number): PersistedPhotoEdit => ({
  params: defaultProcessParams(),
  geometry: defaultGeometry(),
  autoColorApplied: false,
  cropCommitted: false,
  manualDelta: { ...identityManualDelta(), exposure },
  gradeSchemaVersion: GRADE_SCHEMA_VERSION,
  updatedAt: 1,
});
/**
 * Gives undefined for a photo without an edit.
 */
const exposureOf = async (photoId: string) => (await readPhotoEdit(folder, photoId))?.params.exposure;

test('the newest edit is the one that stays, and nothing else is left in the folder', async () => {
  // The three writes are started without waiting, so the read below is asked for while they may
  // still be under way.
  const writes = [0.1, 0.2, 0.3].map((exposure) => writePhotoEdit(folder, 'a', editWith(exposure)));
  // Read-your-writes: the edit asked for is the last one written.
  expect(await exposureOf('a')).toBe(0.3);
  await Promise.all(writes);
  expect(readdirSync(folder)).toEqual(['a.json']);

  // JSON can't hold a BigInt, so this write fails while the edit is turned into text; the 0.3
  // before it must survive.
  const broken = { ...editWith(0.4), updatedAt: 1n as unknown as number };
  await expect(writePhotoEdit(folder, 'a', broken)).rejects.toThrow('BigInt');
  expect(await exposureOf('a')).toBe(0.3);

  void writePhotoEdit(folder, 'a', editWith(0.5));
  // Asked for after a write that nobody awaited, the deletion must still have the last word. The
  // second one finds no file and must not fail.
  await deletePhotoEdit(folder, 'a');
  await deletePhotoEdit(folder, 'a');
  expect([await exposureOf('a'), readdirSync(folder)]).toEqual([undefined, []]);

  // The process may end right after the last change.
  void writePhotoEdit(folder, 'a', editWith(0.6));
  // Nothing else is awaited for this write, so the file is there only if `turnsDone` waits for it.
  await turnsDone();
  expect(readdirSync(folder)).toEqual(['a.json']);
});

test('painted masks are in the file as in the edit, in each of its steps', async () => {
  const strokes = [{ erase: false, points: [{ x: 0.1, y: 1 / 3 }] }];
  const manualMask = { kind: 'brush', radius: 0.04, strokes } as const;
  // Both layers are given the same strokes, and the quotes in the name need escaping in JSON.
  const localAdjustments = ['a', 'b'].map((id) =>
    createLocalAdjustmentLayer('brush', id, { name: '"画笔"', manualMask: { ...manualMask } }),
  );
  const edit = editWith(0.1);
  const params = { ...edit.params, localAdjustments };
  // The painted params stand three times in the edit, twice of them in the history, with the
  // unpainted ones between.
  const painted = { ...edit, params, undoHistory: [params, edit.params, params] };
  await writePhotoEdit(folder, 'a', painted);
  // Compared as text, so that the order of the keys and each digit of 1 / 3 count too.
  expect(readFileSync(join(folder, 'a.json'), 'utf8')).toBe(JSON.stringify(painted));
});

test('a photo whose path is too long for the name of an edit file has no edit to delete', async () => {
  // There is nothing to compare: the test fails if the promise rejects.
  await deletePhotoEdit(folder, photoIdForPath(`/照片/${'客'.repeat(80)}.jpg`));
});

// The first text is cut off; the others are valid JSON of the wrong shape, at the top, within the
// params or in a step of the history.
test.each([
  '{"params": {"expo',
  '[]',
  '{"geometry": {}}',
  '{"params": {"sharpen": "much"}}',
  '{"params": {"toneCurves": {"master": 1}}}',
  '{"params": {}, "undoHistoryV2": [null]}',
])(
  'an edit that can not be read (%s) is a failure, and is kept when the photo is edited again',
  async (text) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    writeFileSync(join(folder, 'a.json'), text);
    await expect(readPhotoEdit(folder, 'a')).rejects.toThrow();
    // Reading alone moves nothing; the file is set aside only by a write.
    expect(readdirSync(folder)).toEqual(['a.json']);
    await writePhotoEdit(folder, 'a', editWith(0.2));
    // The second write replaces a good edit, which must not be set aside as well: just one other
    // file is expected below.
    await writePhotoEdit(folder, 'a', editWith(0.3));
    expect(await exposureOf('a')).toBe(0.3);
    const aside = readdirSync(folder).filter((name) => name !== 'a.json');
    expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([text]);
  },
);

test('an edit that could not be read for a moment is not written over afterwards', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const file = join(folder, 'a.json');
  await writePhotoEdit(folder, 'a', editWith(0.1));
  const text = readFileSync(file);
  // A folder takes the file's place for a while, so that reading fails with EISDIR although the
  // edit itself is sound.
  mkdirSync(`${file}.d`);
  renameSync(file, join(folder, 'elsewhere'));
  renameSync(`${file}.d`, file);
  await expect(readPhotoEdit(folder, 'a')).rejects.toThrow('EISDIR');
  renameSync(file, `${file}.d`);
  renameSync(join(folder, 'elsewhere'), file);

  // The file can be read again by now, but the read before has failed, so its content must be kept
  // aside and not replaced.
  await writePhotoEdit(folder, 'a', editWith(0.2));
  // Looked up by name, since the folder that stood in for the file is still there too.
  const aside = readdirSync(folder).find((name) => name.includes('unreadable'))!;
  expect(readFileSync(join(folder, aside))).toEqual(text);
  expect(await exposureOf('a')).toBe(0.2);
});

test('a crop that lacks a number is dropped, and nothing else of its edit', async () => {
  // The height is missing.
  const geometry = { ...defaultGeometry(), rotation: 90, crop: { x: 0, y: 0.1, width: 0.5 } };
  writeFileSync(join(folder, 'a.json'), JSON.stringify({ ...editWith(0.2), geometry }));
  expect(await readPhotoEdit(folder, 'a')).toMatchObject({
    geometry: { rotation: 90, crop: null },
    params: { exposure: 0.2 },
  });
});

test('edits of earlier versions are found and look as they did', async () => {
  const path = '/照片/婚礼 1.jpg';
  const bands = (first: number) => [first, 0, 0, 0, 0, 0, 0, 0];
  // A flat set of params, with neither a schema version nor layers.
  const params = { exposure: 0.2, blacks: -0.12, hslBandSaturation: bands(0.45), slimJaw: 0.7 };
  const stored = { params, geometry: defaultGeometry(), autoColorApplied: true, updatedAt: 5 };
  writeFileSync(join(folder, `${photoIdForPath(path)}.json`), JSON.stringify(stored));
  expect(await findPhotoEdit(folder, 'b')).toBeNull();
  // The stored values are shared out between the layers: the exposure goes to the manual one, the
  // blacks and the first band's 0.45 to the AI one. Together they give the old params again, as 0
  // + 0.45 = 0.45, so the photo looks the same.
  expect(await findPhotoEdit(folder, 'b', path)).toMatchObject({
    gradeSchemaVersion: 2,
    manualDelta: { exposure: 0.2, hslBandSaturation: bands(0) },
    aiAesthetic: { blacks: -0.12, hslBandSaturation: bands(0.45) },
    params: {
      exposure: 0.2,
      hslBandSaturation: bands(0.45),
      reshapeKernel: 'mlsRigid',
      reshapeEvalLegacy: true,
    },
    reshapeEngine: { kernelId: 'mlsRigid', calibrationVersion: '2026-07-d14-e' },
    updatedAt: 5,
  });
  // A path of over 400 characters means no edit, not a failure.
  expect(await findPhotoEdit(folder, 'b', `/${'long/'.repeat(80)}a.jpg`)).toBeNull();
});

test('an edit stored under a path stays with its photo in every project when another one lies there', async () => {
  const path = '/card/IMG_0001.JPG';
  const [may, june] = ['2026:05:01 10:11:12', '2026:06:20 18:00:01'];
  const keep = (from: string, takenAt: string) => keepFormerEdit(folder, { from, path, takenAt });
  await writePhotoEdit(folder, photoIdForPath(path), editWith(0.1));
  await writePhotoEdit(folder, 'edited', editWith(0.2));
  // The same path and time mean the same photo in three projects. The two without an edit get the
  // 0.1 stored under the path, and `edited` keeps its own 0.2.
  for (const id of ['first', 'edited', 'second']) await keep(id, may);
  // After that the path alone no longer leads to the edit, so a new photo there can't inherit it.
  expect(await findPhotoEdit(folder, 'new', path)).toBeNull();
  // Another time at the same path is another photo, which ends up with no edit.
  await keep('new', june);
  const ids = ['first', 'edited', 'second', 'new'];
  expect(await Promise.all(ids.map(exposureOf))).toEqual([0.1, 0.2, 0.1, undefined]);
});
