import { expect, test, vi } from 'vitest';
import { watch } from 'vue';
import { defaultProcessParams } from '#pellux-native';
import { evaluatePhotoSwitchBurst, parsePhotoSwitchTraceLine } from '#shared/photo-switch-perf-gates';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const a = photo('a');
const b = photo('b');

test('however the hand races, no photo shows another one, and each file holds its own edit', async () => {
  const { editor, files, main, pass, shown, open } = await startEditor();
  const photos = [a, b, photo('c'), photo('d')];
  await open(a);
  const strangers: unknown[] = [];
  const edited = new Map<string, number>();
  watch(
    () => [editor.previewImageData, editor.status],
    () => {
      // While a photo loads, the old picture lies under the loading cover.
      const frame = editor.status === 'loading' ? null : shown();
      if (frame && frame.path !== editor.photo!.path) strangers.push(frame);
    },
    { flush: 'sync' },
  );

  let seed = 7;
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  for (let turn = 0; turn < 200; turn++) {
    Object.assign(main, { openMs: random(150), renderMs: random(40), fileMs: random(60) });
    const next = photos[random(4)];
    void editor.openPhoto(next, 1600, { force: random(5) === 0 });
    await pass(random(3) === 0 ? 600 : random(200));
    editor.setParam('exposure', photos.indexOf(next) / 4 + random(20) / 100);
    await pass(random(250));
    if (random(8) === 0) void editor.undo();
    const isThere = editor.currentPreviewSessionId() !== null;
    if (isThere) edited.set(next.id, editor.params!.exposure);
  }
  await pass(3000);

  expect(strangers).toEqual([]);
  expect(edited.size).toBe(4);
  const saved = [...edited.keys()].map((id) => [id, files.get(id)?.params.exposure]);
  expect(saved).toEqual([...edited]);
});

test('a run through many photos ends with the last, and costs full work for it alone', async () => {
  const { editor, renders, pass, shown } = await startEditor();
  for (let index = 0; index < 20; index++) {
    void editor.openPhoto(photo(`p${index}`));
    await pass(index < 10 ? 0 : 150);
  }
  await pass(1000);
  expect(editor).toMatchObject({ status: 'ready', error: null, photoSwitchPhase: null });
  expect(shown()?.path).toBe('/photos/p19.jpg');
  const settled = renders.filter(({ request }) => request?.previewPass === 'settle');
  expect(settled.map(({ path }) => path)).toEqual(['/photos/p19.jpg']);
});

test('heavy work waits for the first picture of a photo, and for the last photo of a run', async () => {
  const { editor, files, pass, open } = await startEditor();
  const photos = ['a', 'b', 'c', 'd'].map((id) => photo(id));
  const params = {
    ...defaultProcessParams(),
    slimFace: 0.4,
    skyReplacePreset: 'blue',
    skyReplaceStrength: 0.8,
  };
  for (const { id } of photos) files.set(id, { params, geometry: {}, gradeSchemaVersion: 2 } as never);
  const trace = () =>
    vi
      .mocked(console.info)
      .mock.calls.map(([line]) => parsePhotoSwitchTraceLine(String(line)))
      .filter((event) => event !== null);

  for (const opened of photos) await open(opened);
  for (const opened of photos) {
    void editor.openPhoto(opened);
    await pass(150);
  }
  await pass(2000);
  const run = trace().slice(
    trace().findLastIndex(({ event, fields }) => event === 'select' && fields.photoId === 'a'),
  );
  expect(run.map(({ event }) => event)).toContain('heavy-start');
  expect(evaluatePhotoSwitchBurst(run)).toMatchObject({ failures: [], selectCount: 4 });
});

test('a photo seen before comes back at once, with its edit and its last full frame', async () => {
  const { editor, pass, shown, open, writes } = await startEditor();
  await open(a);
  editor.setParam('exposure', 0.4);
  await pass(1000);
  await open(b);
  void editor.openPhoto(a);
  expect([shown(), editor.status, editor.params?.exposure]).toEqual([
    { path: a.path, exposure: 0.4 },
    'ready',
    0.4,
  ]);
  await pass(2000);
  // What was only looked at is not written.
  expect(writes).toEqual(['a']);

  // A frame that an edit has overtaken does not come back.
  editor.setParam('skinWhitenStrength', 0.5);
  void editor.openPhoto(b);
  await pass(2000);
  void editor.openPhoto(a);
  expect(editor.status).toBe('loading');
  expect(editor.params?.skinWhitenStrength).toBe(0.5);
});

test('a photo that another program has saved since it was shown is read anew', async () => {
  const { opens, open } = await startEditor();
  for (const mtimeMs of [1, 1, 2, 2]) await open(photo('a', { mtimeMs }));
  expect(opens).toHaveLength(2);
});

test.each([
  ['a file that is gone', [], 'ENOENT: no such file', '照片已被移动或删除'],
  ['a file that is there', [a], 'profile not found', 'profile not found'],
])('%s is told as what it is, and never gets an edit', async (_, found, message, shownText) => {
  const { editor, pass, writes } = await startEditor({
    'library:resolvePaths': () => found,
    'editor:openPreview': () => {
      throw new Error(message);
    },
  });
  void editor.openPhoto(a);
  await pass(1000);
  editor.setParam('exposure', 0.3);
  await editor.persistCurrentPhotoEditsNow();
  await pass(2000);
  expect(editor).toMatchObject({ status: 'error', error: shownText, photoSwitchPhase: null });
  expect(writes).toEqual([]);
});

test('a file that comes back while its loss is told is opened after all', async () => {
  const told: (string | null)[] = [];
  let looks = 0;
  const { editor, main, pass } = await startEditor({
    'library:resolvePaths': () => (looks++ === 0 ? [] : [a]),
  });
  main.isGone = () => looks === 0;
  watch(
    () => editor.error,
    (error) => told.push(error),
    { flush: 'sync' },
  );
  void editor.openPhoto(a);
  await pass(2000);
  expect(told[0]).toBe('照片已被移动或删除');
  expect(editor).toMatchObject({ status: 'ready', error: null });
});

test('an unreadable edit is told, and stays until the user edits', async () => {
  const { editor, pass, open, writes } = await startEditor({
    'editor:readPhotoEdit': (photoId) => {
      if (photoId === 'a') throw new Error('unreadable');
      return null;
    },
  });
  await open(a);
  expect(editor.status).toBe('ready');
  expect(editor.syncStatusMessage).toContain('无法读取');
  await open(b);
  expect(editor.syncStatusMessage).toBeNull();
  await open(a);
  expect(writes).toEqual([]);
  editor.setParam('exposure', 0.3);
  await pass(1000);
  expect(writes).toEqual(['a']);
});

test('what a quick hand does to a photo that is still being opened follows, but not to another photo', async () => {
  const { editor, pass, open, files, shown } = await startEditor();
  await open(a);
  void editor.openPhoto(b);
  editor.rotateClockwise();
  editor.setAspectPreset('1:1');
  editor.finishCrop();
  editor.beginPointerInteraction();
  for (const exposure of [0.1, 0.2, 0.3]) editor.setParam('exposure', exposure);
  editor.endInteractivePreview('pointer');
  editor.setParam('contrast', 0.1);
  editor.endInteractivePreview('keyboard');
  void editor.undo();
  await pass(2000);
  expect(editor).toMatchObject({
    params: { exposure: 0.3, contrast: 0 },
    geometry: { rotation: 90, aspectPreset: '1:1' },
    cropCommitted: true,
  });
  expect(editor.undoStack).toHaveLength(1);
  expect(shown()).toEqual({ path: b.path, exposure: 0.3 });
  expect(files.get('b')).toMatchObject({ params: { exposure: 0.3 }, geometry: { rotation: 90 } });

  void editor.openPhoto(photo('c'));
  editor.setParam('exposure', 0.5);
  await open(a);
  expect(editor.params!.exposure).toBe(0);
  expect(files.has('c')).toBe(false);
});

test('what a quick hand does to a photo that it leaves before its picture came is kept', async () => {
  const { editor, main, pass, open, files } = await startEditor();
  const raw = { rawSource: 'libraw', rawWbMode: 'cloudy' } as const;
  files.set('b', { params: { ...defaultProcessParams(), contrast: 0.2 }, geometry: {}, ...raw } as never);
  await open(a);
  main.openMs = 1000;
  void editor.openPhoto(b);
  await pass(300);
  editor.setParam('exposure', 0.3);
  editor.endInteractivePreview('keyboard');
  editor.setParam('shadows', 0.4);
  editor.endInteractivePreview('keyboard');
  void editor.undo();
  editor.rotateClockwise();
  // Without the picture, nobody knows what a square of it is.
  editor.setAspectPreset('1:1');
  await pass(200);
  void editor.openPhoto(photo('c'));
  await pass(300);
  editor.setParam('exposure', 0.5);
  await pass(100);
  void editor.prepareLeaveProject();
  await pass(2000);

  const params = { exposure: 0.3, shadows: 0, contrast: 0.2 };
  expect(files.get('b')).toMatchObject({ params, geometry: { rotation: 90, crop: null }, ...raw });
  expect(files.get('b')!.undoHistoryV2).toHaveLength(1);
  expect(files.get('c')).toMatchObject({ params: { exposure: 0.5 } });
  expect(files.has('a')).toBe(false);
});

test('nothing of a project shows after it was left, however quick the hand', async () => {
  const { editor, main, files, pass, open } = await startEditor();
  await open(a);
  main.fileMs = 300;
  editor.setParam('exposure', 0.4);
  editor.copyCurrentEditSettings();
  void editor.prepareLeaveProject();
  editor.setParam('exposure', 0.5);
  void editor.openPhoto(b);
  await pass(3000);
  const nothing = { photo: null, previewImageData: null, status: 'idle', syncStatusMessage: null };
  expect(editor).toMatchObject(nothing);
  expect(files.get('a')!.params.exposure).toBe(0.5);
});

test('a slider that is still held when the next photo opens does not go on there', async () => {
  const { editor, pass, open } = await startEditor();
  await open(a);
  editor.beginPointerInteraction();
  editor.setParam('exposure', 0.4);
  await open(b);
  editor.setParam('exposure', 0.5);
  editor.endInteractivePreview('pointer');
  expect(editor.params!.exposure).toBe(0);
  editor.setParam('exposure', 0.1);
  await pass(1000);
  expect(editor.params!.exposure).toBe(0.1);
});

test('a look shows at once, and once more as soon as the people that it spares are found', async () => {
  const found = new Set<string>();
  const frames: boolean[] = [];
  let searches = 0;
  const { editor, files, pass, open } = await startEditor({
    'editor:renderPreview': async (params, request) => {
      const spares = found.has(request!.geometry.photoId);
      if (params.styleLutPath) frames.push(spares);
      return {
        width: 6,
        height: 4,
        pixels: new Uint8ClampedArray(96),
        previewPass: request!.previewPass,
        ...(params.styleLutPath && !spares && { awaits: ['person' as const] }),
      };
    },
    'editor:prefetchHairMatte': async () => {
      searches++;
      const { id } = editor.photo!;
      await new Promise((resolve) => setTimeout(resolve, 1500));
      found.add(id);
    },
  });
  await open(a);
  editor.setStyleLutPath('film.cube');
  await pass(1000);
  expect([frames.includes(true), frames.length > 0, editor.status]).toEqual([false, true, 'ready']);
  frames.length = 0;
  await pass(3000);
  expect(frames).toEqual([true]);
  editor.setStyleLutPath('other.cube');
  await pass(3000);
  expect([frames.includes(false), searches]).toEqual([false, 1]);

  files.set('b', { params: editor.params!, geometry: {}, gradeSchemaVersion: 2 } as never);
  frames.length = 0;
  await open(b);
  await pass(3000);
  expect(frames).toEqual([false, false, true]);
  expect(searches).toBe(2);
});

test('people are looked for ahead in a neighbour with a look, and in no other', async () => {
  const ahead: string[] = [];
  const { editor, files, pass, open } = await startEditor({
    'editor:prefetchDecodedPreview': () => 'decoded',
    'editor:findPeopleAhead': (path) => void ahead.push(path),
  });
  const { useLibraryStore } = await import('../library');
  useLibraryStore().photos = [a, b, photo('c')];
  const look = { ...defaultProcessParams(), styleLutPath: 'film.cube', styleLutIntensity: 0.5 };
  files.set('b', { params: look, geometry: {}, gradeSchemaVersion: 2 } as never);
  await open(a);
  await open(b);
  expect(ahead).toEqual([b.path]);
  void editor.syncCurrentEditToPhotoIds(['c']);
  await pass(1000);
  expect(ahead, 'the look has just been synced to it').toEqual([b.path, '/photos/c.jpg']);
});

test('a photo with AI colour has it from its first frame on', async () => {
  const calls: string[] = [];
  const { files, pass, open } = await startEditor({
    'editor:runAutoColor': async () => {
      calls.push('AI');
      return { ok: true, params: defaultProcessParams() as never };
    },
    'editor:renderPreview': async (_params, request) => {
      calls.push(String(request!.previewPass));
      return { width: 6, height: 4, pixels: new Uint8ClampedArray(96), previewPass: request!.previewPass };
    },
  });
  const edit = { params: defaultProcessParams(), geometry: {}, autoColorApplied: true };
  files.set('a', edit as never);
  await open(a);
  await pass(3000);
  expect(calls).toEqual(['AI', 'drag', 'settle']);
});

test('a missing photo that is opened first leaves the default parameters', async () => {
  const { editor, pass } = await startEditor();
  void editor.openPhoto({ ...a, missing: true });
  await pass(100);
  expect(editor).toMatchObject({ status: 'error', error: '照片已被移动或删除' });
  expect(editor.params).toEqual(defaultProcessParams());
});
