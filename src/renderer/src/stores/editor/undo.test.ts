import { expect, test } from 'vitest';
import { defaultProcessParams } from '#pellux-native';
import type { AutoColorAnswer } from '#shared/auto-color-types';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const a = photo('a');

test('each edit is one step back and forth', async () => {
  const { editor, files, pass, open, shown } = await startEditor();
  await open(a);
  expect([editor.canUndo, editor.canRedo]).toEqual([false, false]);
  for (const exposure of [0.1, 0.2, 0.3]) editor.setParam('exposure', exposure);
  expect(editor.canUndo).toBe(true);
  await pass(300);
  expect(editor.undoStack).toHaveLength(1);

  editor.setHslBandParam('hslBandHue', 9, 0.5);
  // Before the change has come to rest.
  void editor.undo();
  await pass(1000);
  expect([editor.params!.hslBandHue[7], editor.params!.exposure]).toEqual([0, 0.3]);
  void editor.undo();
  await pass(1000);
  expect([editor.params!.exposure, shown()!.exposure, files.get('a')!.params.exposure]).toEqual([0, 0, 0]);
  expect(editor.canUndo).toBe(false);
  void editor.redo();
  void editor.redo();
  await pass(1000);
  expect([editor.params!.hslBandHue[7], editor.params!.exposure, shown()!.exposure]).toEqual([0.5, 0.3, 0.3]);
  expect(editor.canRedo).toBe(false);

  // A new change ends what could be redone, even before it rests.
  void editor.undo();
  editor.setParam('contrast', 0.4);
  void editor.redo();
  await pass(1000);
  expect(editor.params).toMatchObject({ contrast: 0.4, exposure: 0.3 });
  expect(editor.undoStack).toHaveLength(2);
});

test('a drag that goes on after a step back is one step, however slow the hand', async () => {
  const { editor, pass, open } = await startEditor();
  await open(a);
  editor.beginPointerInteraction();
  editor.setParam('exposure', 0.3);
  void editor.undo();
  for (const exposure of [0.1, 0.2]) {
    await pass(500);
    editor.setParam('exposure', exposure);
  }
  await pass(500);
  editor.endInteractivePreview('pointer');
  expect(editor).toMatchObject({ params: { exposure: 0.2 }, undoStack: [{ params: { exposure: 0 } }] });
});

test('a reset of everything can be taken back whole', async () => {
  const { editor, pass, open } = await startEditor();
  await open(a);
  editor.setParam('exposure', 0.7);
  editor.rotateClockwise();
  void editor.resetAllEdits();
  await pass(1000);
  expect(editor).toMatchObject({ params: { exposure: 0 }, geometry: { rotation: 0 } });
  expect(editor.syncStatusMessage).toBe('已重置全部修图效果');
  void editor.undo();
  await pass(1000);
  expect(editor).toMatchObject({ params: { exposure: 0.7 }, geometry: { rotation: 90 } });
  expect(editor.syncStatusMessage, 'no longer true').toBeNull();
  void editor.redo();
  await pass(1000);
  expect(editor).toMatchObject({ params: { exposure: 0 }, geometry: { rotation: 0 } });
});

test('AI colour and manual work leave each other alone', async () => {
  const bands = [0.45, 0, 0, 0, 0, 0, 0, 0];
  let answer: AutoColorAnswer = {
    ok: true,
    params: {
      ...defaultProcessParams(),
      blacks: -0.12,
      hslBandSaturation: bands,
      bandIndex: 0,
      coverage: 1,
      strength: 1,
    },
  };
  const { editor, files, pass, open } = await startEditor({ 'editor:runAutoColor': () => answer });
  await open(a);
  editor.setParam('exposure', 0.2);
  await pass(300);
  void editor.runAutoColor();
  await pass(1000);
  expect(editor.params).toMatchObject({ exposure: 0.2, blacks: -0.12, hslBandSaturation: bands });
  editor.setHslBandParam('hslBandSaturation', 0, 0.7);
  expect(editor.manualDelta.hslBandSaturation[0]).toBeCloseTo(0.25);
  void editor.patchParams({ blacks: 0 });
  expect(editor.manualDelta.blacks).toBeCloseTo(0.12);
  void editor.resetManualHsl();
  await pass(1000);
  expect(editor.params).toMatchObject({ exposure: 0.2, blacks: 0, hslBandSaturation: bands });

  // The AI has nothing to say when the photo is opened again: what it found before is still the photo's.
  answer = { ok: false, code: 'AI_MODEL_MISSING', message: '缺失', canRepair: false, diagnosticId: 'AI-1' };
  await open(photo('b'));
  await open(a);
  expect(editor).toMatchObject({ autoColorApplied: true, aiRuntimeCardVisible: true, aiRuntimeBody: '缺失' });
  expect(editor.params!.hslBandSaturation).toEqual(bands);
  for (let step = 0; step < 4; step++) void editor.undo();
  await pass(1000);
  expect(editor).toMatchObject({
    autoColorApplied: false,
    aiAesthetic: null,
    params: { exposure: 0.2, blacks: 0 },
  });
  expect(files.get('a')).toMatchObject({ autoColorApplied: false });
});

test('a step is saved before the AI has looked at the photo again', async () => {
  let aiMs = 10;
  const { editor, files, pass, open } = await startEditor({
    'editor:runAutoColor': async () => {
      await new Promise((resolve) => setTimeout(resolve, aiMs));
      return { ok: true, params: { ...defaultProcessParams(), bandIndex: 0, coverage: 1, strength: 1 } };
    },
  });
  await open(a);
  void editor.runAutoColor();
  await pass(1000);
  void editor.undo();
  await pass(1000);
  expect(files.get('a')).toMatchObject({ autoColorApplied: false });
  aiMs = 10_000;
  void editor.redo();
  await pass(1000);
  expect(files.get('a')).toMatchObject({ autoColorApplied: true });
});

test('AI colour is run on the decode that is there in the end', async () => {
  const seen: (string | undefined)[] = [];
  const { editor, pass, open } = await startEditor({
    'editor:runAutoColor': async (previewSessionId) => {
      seen.push(previewSessionId);
      await new Promise((resolve) => setTimeout(resolve, 500));
      return {
        ok: true,
        params: { ...defaultProcessParams(), blacks: -0.1, bandIndex: 0, coverage: 1, strength: 1 },
      };
    },
  });
  await open(a);
  void editor.runAutoColor();
  void editor.refreshPreviewResolution(3000);
  await pass(3000);
  expect(seen).toHaveLength(2);
  expect(seen.at(-1)).toBe(editor.currentPreviewSessionId());
  expect(editor).toMatchObject({ autoColorApplied: true, undoStack: { length: 1 } });

  await open(photo('b'));
  void editor.runAutoColor();
  await pass(100);
  void editor.resetAllEdits();
  await pass(3000);
  expect(editor).toMatchObject({ autoColorApplied: false, autoColorStatus: 'idle', params: { blacks: 0 } });
});

test('AI colour that a quick hand takes back again stays away', async () => {
  const { editor, files, pass, open } = await startEditor({
    'editor:runAutoColor': () => ({
      ok: true,
      params: { ...defaultProcessParams(), blacks: -0.1, bandIndex: 0, coverage: 1, strength: 1 },
    }),
  });
  const without = { autoColorApplied: false, params: { blacks: 0 } };
  for (const takeBack of ['undo', 'resetAllEdits'] as const) {
    const opened = photo(takeBack);
    await open(opened);
    void editor.runAutoColor();
    await pass(1000);
    void editor.resetAllEdits();
    await pass(1000);
    await open(photo('b'));

    void editor.openPhoto(opened);
    await pass(50);
    // The first step brings the AI's colour, the next takes it away.
    void editor.undo();
    void editor[takeBack]();
    await pass(3000);
    expect(editor, takeBack).toMatchObject(without);
    expect(files.get(takeBack), takeBack).toMatchObject(without);
  }
});
