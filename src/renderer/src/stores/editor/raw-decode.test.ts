import { expect, test } from 'vitest';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { RawDecodeOptions, RawDecodeSource } from '#shared/editor-types';
import type { PreviewOpenResult } from '#shared/preview-session-types';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const raw = photo('raw', { path: '/photos/raw.dng' });

/** A main process that decodes the open photo as it was told last, and tells what was asked of it. */
async function startWithRaw(more: Partial<RequestHandlers> = {}) {
  const calls: string[] = [];
  let choices: RawDecodeOptions = {};
  let sessions = 0;
  const decode = async (call: string, change: RawDecodeOptions): Promise<PreviewOpenResult> => {
    calls.push(call);
    const builtOn = { ...choices, ...change };
    await new Promise((resolve) => setTimeout(resolve, 1000));
    choices = builtOn;
    const { rawSource: decodeSource, rawWbMode: wbMode } = choices;
    return {
      width: 6,
      height: 4,
      sourceWidth: 6000,
      sourceHeight: 4000,
      sourceLongEdge: 6000,
      previewSessionId: `raw-${++sessions}`,
      raw: { decodeSource, wbMode } as never,
    };
  };
  const libraw = { rawSource: 'libraw' } as const;
  const started = await startEditor({
    'editor:openPreview': (_path, _edge, options) => decode('open', options!),
    'editor:setRawDecodeSource': (rawSource) => decode(rawSource, { rawSource, wbTemperature: 0, wbTint: 0 }),
    'editor:setRawWbMode': (rawWbMode) => decode(rawWbMode, { ...libraw, rawWbMode }),
    'editor:setRawWbSliders': (wbTemperature, wbTint) =>
      decode(`sliders ${wbTemperature} ${wbTint}`, { ...libraw, wbTemperature, wbTint }),
    'editor:setRawLensCorrect': (lensCorrect) => decode(`lens ${lensCorrect}`, { ...libraw, lensCorrect }),
    'editor:setRawDenoiseMode': (denoiseMode) => decode(denoiseMode, { ...libraw, denoiseMode }),
    'editor:renderPreview': (_params, request) => ({
      width: 6,
      height: 4,
      pixels: new Uint8ClampedArray(96),
      renderRequestId: request!.renderRequestId,
      paramsRevision: request!.paramsRevision,
      previewPass: request!.previewPass,
    }),
    ...more,
  });
  await started.open(raw);
  await started.pass(2000);
  calls.length = 0;
  return { ...started, calls, developed: () => choices };
}

test('each choice is developed once, with the sliders in the pixels', async () => {
  const { editor, calls, files, pass, developed } = await startWithRaw();
  expect(editor).toMatchObject({ rawSource: 'embedded', rawDenoiseMode: 'auto', status: 'ready' });
  void editor.setRawDecodeSource('embedded');
  void editor.setRawDecodeSource('sideways' as never);
  editor.setParam('temperature', 0.2);
  await pass(500);
  expect(calls).toEqual([]);

  void editor.setRawDecodeSource('libraw');
  await pass(100);
  expect(editor.status).toBe('loading');
  await pass(3000);
  expect(calls.splice(0)).toEqual(['libraw', 'sliders 0.2 0']);
  expect(editor).toMatchObject({ rawSource: 'libraw', status: 'ready' });

  // A quick hand: the second value is developed when the first one is done, and nothing in between.
  for (const temperature of [0.3, 0.4, 0.5]) {
    editor.setParam('temperature', temperature);
    editor.endInteractivePreview('keyboard');
    await pass(50);
  }
  await pass(4000);
  expect(calls.splice(0)).toEqual(['sliders 0.3 0', 'sliders 0.5 0']);
  void editor.undo();
  await pass(3000);
  expect(calls.splice(0)).toEqual(['sliders 0.4 0']);
  // Taken back while it is being developed.
  editor.setParam('temperature', 0.9);
  await pass(500);
  void editor.undo();
  await pass(4000);
  expect(calls.splice(0)).toEqual(['sliders 0.9 0', 'sliders 0.4 0']);

  void editor.setRawWbMode('cloudy');
  void editor.setRawLensCorrect(false);
  void editor.setRawDenoiseMode('strong');
  await pass(5000);
  expect(calls.splice(0)).toEqual(['cloudy', 'lens false', 'strong']);
  const choices = { rawSource: 'libraw', rawWbMode: 'cloudy', lensCorrect: false } as const;
  expect(editor).toMatchObject({ ...choices, rawDenoiseMode: 'strong', status: 'ready' });
  expect(developed()).toEqual({ ...choices, denoiseMode: 'strong', wbTemperature: 0.4, wbTint: 0 });
  expect(files.get('raw')).toMatchObject({ ...choices, rawDenoiseMode: 'strong' });
});

test('a failure leaves the choice as it was, and another photo takes no answer', async () => {
  const { editor, calls, files, pass, open } = await startWithRaw({
    'editor:setRawWbMode': () => {
      throw new Error('LibRaw: unsupported');
    },
  });
  void editor.setRawWbMode('shade');
  await pass(100);
  expect(editor).toMatchObject({ status: 'error', error: 'LibRaw: unsupported', rawWbMode: 'as_shot' });

  void editor.setRawLensCorrect(false);
  await pass(500);
  await open(photo('b'));
  expect(calls).toEqual(['lens false', 'open']);
  expect(editor).toMatchObject({ lensCorrect: true, rawSource: 'embedded' });
  expect(files.get('b')).toBeUndefined();
});

test('a photo that is left while it is being developed keeps what was chosen', async () => {
  const { editor, files, pass, open, developed } = await startWithRaw();
  void editor.setRawWbMode('cloudy');
  void editor.setRawLensCorrect(false);
  await pass(300);
  await open(photo('b', { path: '/photos/b.dng' }));
  await pass(3000);
  expect(editor).toMatchObject({ rawWbMode: 'as_shot', lensCorrect: true });
  const choices = { rawSource: 'libraw', rawWbMode: 'cloudy', lensCorrect: false } as const;
  expect(files.get('raw')).toMatchObject(choices);
  expect(files.get('b')).toBeUndefined();
  await open(raw);
  await pass(3000);
  expect(editor).toMatchObject(choices);
  expect(developed()).toMatchObject(choices);
});

test('white balance that could not be developed is told until it could', async () => {
  let broken = true;
  const { editor, pass } = await startWithRaw({
    'editor:setRawWbSliders': () => {
      if (broken) throw new Error('out of memory');
      return { width: 6, height: 4, previewSessionId: 'again', raw: { decodeSource: 'libraw' } } as never;
    },
  });
  void editor.setRawDecodeSource('libraw');
  await pass(3000);
  editor.setParam('temperature', 0.2);
  await pass(3000);
  expect(editor).toMatchObject({ status: 'error', error: 'out of memory' });
  broken = false;
  editor.setParam('exposure', 0.1);
  await pass(3000);
  expect(editor).toMatchObject({ status: 'ready', error: null });
});

test('a larger decode and a choice made meanwhile do not undo each other', async () => {
  const { editor, pass, developed } = await startWithRaw();
  void editor.setRawDenoiseMode('light');
  void editor.refreshPreviewResolution(3000);
  void editor.setRawWbMode('daylight');
  await pass(6000);
  const expected = { rawSource: 'libraw', rawWbMode: 'daylight' };
  expect(editor).toMatchObject({ ...expected, rawDenoiseMode: 'light', previewLongEdge: 3000 });
  expect(developed()).toMatchObject({ ...expected, denoiseMode: 'light' });
});

test('a temperature taken back while a finer decode took it along leaves nothing at work', async () => {
  const { editor, pass, developed } = await startWithRaw();
  void editor.setRawDenoiseMode('light');
  void editor.requestPreviewRefine(3000);
  await pass(950);
  editor.setParam('temperature', 0.3);
  await pass(100);
  expect(developed().wbTemperature).toBe(0);
  void editor.undo();
  await pass(6000);
  expect(developed().wbTemperature).toBe(0);
  expect(editor.status).toBe('ready');
});

test('a pasted development wins over a choice that is still being developed', async () => {
  const { editor, open, pass, developed } = await startWithRaw();
  void editor.setRawDenoiseMode('off');
  await pass(3000);
  editor.copyCurrentEditSettings();
  await open(photo('b', { path: '/photos/b.dng' }));
  // The second time, the photo has had the pasted choices before.
  for (let time = 0; time < 2; time++) {
    void editor.setRawDenoiseMode('light');
    await pass(10);
    void editor.applyCopiedEditToPhotoIds([]);
    await pass(6000);
    expect([editor.rawDenoiseMode, developed().denoiseMode]).toEqual(['off', 'off']);
  }
});

test('a paste brings RAW choices with the colour alone, and one step takes back those that it brought', async () => {
  const { editor, files, open, pass, developed } = await startWithRaw();
  const { useLibraryStore } = await import('../library');
  useLibraryStore().photos = ['b', 'c'].map((id) => photo(id, { path: `/photos/${id}.dng` }));
  void editor.setRawWbMode('tungsten');
  await pass(3000);
  editor.setParam('exposure', 0.3);
  editor.finishCrop();
  editor.copyCurrentEditSettings();
  await open(photo('b', { path: '/photos/b.dng' }));
  await pass(1000);

  void editor.applyCopiedEditToPhotoIds(['b', 'c'], { categories: ['portrait', 'geometry'] });
  await pass(5000);
  expect(editor).toMatchObject({ rawWbMode: 'as_shot', rawSource: 'embedded', cropCommitted: true });
  expect(files.get('c')).not.toHaveProperty('rawWbMode', 'tungsten');

  void editor.applyCopiedEditToPhotoIds(['b', 'c'], { categories: ['color'] });
  await pass(5000);
  expect(developed()).toMatchObject({ rawSource: 'libraw', rawWbMode: 'tungsten' });
  // By hand, and so no part of the history.
  void editor.setRawDenoiseMode('strong');
  await pass(3000);
  void editor.undo();
  await pass(5000);
  expect(developed()).toMatchObject({ rawSource: 'embedded', rawWbMode: 'as_shot', denoiseMode: 'strong' });
  expect(editor).toMatchObject({ params: { exposure: 0 }, cropCommitted: true, status: 'ready' });
  expect(files.get('b')).toMatchObject({ rawWbMode: 'as_shot', rawDenoiseMode: 'strong' });
  void editor.redo();
  await pass(5000);
  expect(developed()).toMatchObject({ rawSource: 'libraw', rawWbMode: 'tungsten', denoiseMode: 'strong' });

  // The other photo was never open, and has the step in its file.
  await open(photo('c', { path: '/photos/c.dng' }));
  await pass(3000);
  expect(developed()).toMatchObject({ rawSource: 'libraw', rawWbMode: 'tungsten' });
  void editor.undo();
  await pass(5000);
  expect(developed()).toMatchObject({ rawSource: 'embedded', rawWbMode: 'as_shot' });
});

test('a reset of everything leaves no RAW choice, and one step brings them back', async () => {
  const { editor, files, pass, developed } = await startWithRaw();
  const choices = { rawWbMode: 'tungsten', lensCorrect: false, rawDenoiseMode: 'strong' } as const;
  void editor.setRawWbMode(choices.rawWbMode);
  void editor.setRawLensCorrect(choices.lensCorrect);
  void editor.setRawDenoiseMode(choices.rawDenoiseMode);
  await pass(6000);
  void editor.resetAllEdits();
  await pass(5000);
  const fresh = { rawSource: 'embedded', rawWbMode: 'as_shot', lensCorrect: true } as const;
  expect(developed()).toMatchObject({ ...fresh, denoiseMode: 'auto' });
  expect(files.get('raw')).toMatchObject({ ...fresh, rawDenoiseMode: 'auto' });
  expect(editor).toMatchObject({ ...fresh, syncStatusMessage: '已重置全部修图效果' });
  void editor.undo();
  await pass(5000);
  expect(editor).toMatchObject({ ...choices, rawSource: 'libraw' });
  expect(developed()).toMatchObject({ rawSource: 'libraw', rawWbMode: 'tungsten', denoiseMode: 'strong' });
});

test('a photo that is developed whatever is asked for is reset without being developed again', async () => {
  let opened = 0;
  const { editor, calls, pass } = await startWithRaw({
    'editor:openPreview': () => {
      opened++;
      const raw = { decodeSource: 'libraw', wbMode: 'as_shot' };
      return { width: 6, height: 4, previewSessionId: 'own', raw } as never;
    },
  });
  expect(editor.rawSource).toBe('libraw');
  editor.setParam('exposure', 0.3);
  await pass(500);
  void editor.resetAllEdits();
  await pass(50);
  expect(editor).toMatchObject({ params: { exposure: 0 }, syncStatusMessage: '已重置全部修图效果' });
  expect([opened, calls]).toEqual([1, []]);
});

test('a photo that is developed differently after it was sent to its album is open again', async () => {
  const { editor, pass } = await startWithRaw();
  const { useLibraryStore } = await import('../library');
  const library = useLibraryStore();
  library.markSent(['raw'], editor.editChangesUntilNow());
  void editor.setRawWbMode('cloudy');
  await pass(4000);
  expect(library.isEditedSinceSent('raw')).toBe(true);
  void editor.setRawWbMode('as_shot');
  void editor.setRawDecodeSource('embedded');
  await pass(4000);
  expect(library.isEditedSinceSent('raw')).toBe(false);
});

test('a crop keeps its ratio when the file is developed in another shape than the camera gave its own picture', async () => {
  let size = { width: 160, height: 90 };
  const opened = (decodeSource: RawDecodeSource) => ({
    ...size,
    previewSessionId: 'own',
    raw: { decodeSource },
  });
  const { editor, files, pass } = await startWithRaw({
    'editor:openPreview': () => opened('embedded') as never,
    'editor:setRawDecodeSource': (source) => {
      size = { width: 150, height: 100 };
      return opened(source) as never;
    },
    'editor:renderPreview': (_params, request) => ({
      ...request,
      ...size,
      pixels: new Uint8ClampedArray(4 * size.width * size.height),
    }),
  });
  editor.setAspectPreset('1:1');
  editor.finishCrop();
  void editor.setRawDecodeSource('libraw');
  await pass(3000);
  for (const { crop } of [editor.geometry, files.get('raw')!.geometry])
    expect((150 * crop!.width) / (100 * crop!.height)).toBeCloseTo(1);
});
