import { expect, test } from 'vitest';
import { defaultProcessParams } from '#pellux-native';
import type { EditPreset, NewEditPreset } from '#shared/edit-preset-types';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const bands = Array<number>(8).fill(0).with(0, 0.45);

async function start() {
  const saved = new Map<string, EditPreset>();
  const started = await startEditor({
    'editor:saveEditPreset': (preset: NewEditPreset) => {
      saved.set(preset.name, { ...preset, id: preset.name });
    },
    'editor:readEditPreset': (id) => saved.get(id) ?? null,
    'editor:runAutoColor': () => {
      const params = { ...defaultProcessParams(), blacks: -0.1, hslBandSaturation: bands };
      return { ok: true, params: { ...params, bandIndex: 0, coverage: 1, strength: 1 } };
    },
  });
  await started.open(photo('a'));
  void started.editor.patchParams({ exposure: 0.3, skinWhitenStrength: 0.5 });
  started.editor.setHslBandParam('hslBandSaturation', 0, 0.2);
  started.editor.rotateClockwise();
  return started;
}

test('a preset sets its categories as one step, and its colour stays over AI colour', async () => {
  const { editor, pass, open } = await start();
  await editor.saveEditPresetFromCurrent({ name: '暖', categories: ['color'], includeGeometry: false });
  await editor.saveEditPresetFromCurrent({ name: '全部', categories: [], includeGeometry: false });
  await editor.saveEditPresetFromCurrent({ name: '竖', categories: [], includeGeometry: true });
  expect(editor.syncStatusMessage).toBe('已保存预设「竖」');

  await open(photo('b'));
  void editor.runAutoColor();
  await pass(1000);
  const steps = editor.undoStack.length;
  void editor.applyEditPreset('暖');
  await pass(1000);
  expect(editor).toMatchObject({ autoColorApplied: true, syncStatusMessage: '已应用预设「暖」' });
  expect(editor.undoStack).toHaveLength(steps + 1);
  editor.setParam('contrast', 0.1);
  expect(editor.params).toMatchObject({ exposure: 0.3, contrast: 0.1, blacks: 0 });
  expect(editor.params!.hslBandSaturation[0]).toBeCloseTo(0.2);
  expect(editor.params!.skinWhitenStrength ?? 0).toBe(0);

  void editor.applyEditPreset('竖');
  await pass(1000);
  expect(editor).toMatchObject({ params: { contrast: 0.1 }, geometry: { rotation: 90 } });
  void editor.undo();
  await pass(1000);
  expect(editor.geometry.rotation).toBe(0);

  void editor.applyEditPreset('全部');
  await pass(1000);
  expect(editor).toMatchObject({
    params: { contrast: 0, skinWhitenStrength: 0.5 },
    geometry: { rotation: 0 },
  });
  void editor.applyEditPreset('gone');
  await pass(1000);
  expect(editor.syncStatusMessage).toBe('预设不存在或已删除');
});

test('a preset is kept by a photo that is left before its picture came', async () => {
  const { editor, main, files, pass, open } = await start();
  await editor.saveEditPresetFromCurrent({ name: '暖', categories: ['color'], includeGeometry: true });
  await open(photo('b'));
  editor.setParam('contrast', 0.4);
  await pass(1000);
  main.openMs = 1000;
  for (const id of ['c', 'b']) {
    void editor.openPhoto(photo(id));
    await pass(200);
    if (id === 'b') void editor.resetAllEdits();
    else void editor.applyEditPreset('暖');
    await pass(200);
  }
  await open(photo('a'));
  expect(files.get('c')).toMatchObject({ params: { exposure: 0.3 }, geometry: { rotation: 90 } });
  expect(files.get('b')).toMatchObject({ params: { contrast: 0 } });
});

test('a preset that arrives late changes no other photo', async () => {
  const { editor, open } = await start();
  await editor.saveEditPresetFromCurrent({ name: '暖', categories: [], includeGeometry: true });
  void editor.applyEditPreset('暖');
  await open(photo('b'));
  expect(editor).toMatchObject({ params: { exposure: 0 }, geometry: { rotation: 0 }, undoStack: [] });
});
