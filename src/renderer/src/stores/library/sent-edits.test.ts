import { expect, test, vi } from 'vitest';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

/** Photo "a" was sent with an edit, "b" without one. */
async function startWithSent() {
  const started = await startEditor({ 'editor:runAutoColor': () => ({ ok: true, params: {} as never }) });
  const { useLibraryStore } = await import('.');
  const library = useLibraryStore();
  const { editor, open, pass } = started;
  await open(photo('a'));
  editor.setParam('exposure', 0.4);
  await pass(1000);
  library.markSent(['a', 'b'], editor.editChangesUntilNow());
  return { ...started, library, isOpenAgain: (id: string) => library.isEditedSinceSent(id) };
}
type Sent = Awaited<ReturnType<typeof startWithSent>>;

test.each<[string, (sent: Sent) => unknown]>([
  ['a step back and forth', ({ editor }) => editor.undo().then(editor.redo)],
  [
    'a crop that takes nothing away',
    ({ editor }) => {
      editor.beginCrop();
      editor.finishCrop();
    },
  ],
  [
    'a ratio that was only tried',
    ({ editor }) => {
      editor.beginCrop();
      editor.chooseAspect('1:1');
      editor.undoFraming();
      editor.setActiveAdjustTab('basic');
    },
  ],
  ['whom sliders would be for that nobody has moved', ({ editor }) => editor.setFaceReshapeTarget('female')],
  ['the reset of a photo without an edit', ({ editor }) => editor.clearPhotoSoftwareCache('b')],
  [
    'a paste that is taken back',
    async ({ editor, open, isOpenAgain }) => {
      editor.copyCurrentEditSettings();
      await editor.applyCopiedEditToPhotoIds(['b']);
      expect(isOpenAgain('b')).toBe(true);
      await open(photo('b'));
      await editor.undo();
    },
  ],
])('a sent photo stays finished after %s', async (_, act) => {
  const sent = await startWithSent();
  void act(sent);
  await sent.pass(5000);
  expect(['a', 'b'].filter(sent.isOpenAgain)).toEqual([]);
});

test('a sent photo is open again while a drag goes on past what was sent, and without AI colour that has no step', async () => {
  const { editor, files, open, pass, isOpenAgain } = await startWithSent();
  editor.beginPointerInteraction();
  const seen = [0.3, 0.4, 0.5].map((exposure) => {
    editor.setParam('exposure', exposure);
    return isOpenAgain('a');
  });
  editor.endInteractivePreview('pointer');
  expect(seen).toEqual([true, false, true]);

  void editor.runAutoColor();
  await pass(1000);
  const { undoHistory: _, undoHistoryV2: __, ...edit } = files.get('a')!;
  files.set('b', edit satisfies PersistedPhotoEdit);
  await open(photo('b'));
  expect([editor.autoColorApplied, isOpenAgain('b')]).toEqual([true, false]);
  void editor.undo();
  await pass(1000);
  expect(isOpenAgain('b')).toBe(true);
});

test('a paste onto many sent photos doesn’t write down all of them for each one', async () => {
  const { editor, library, pass, isOpenAgain } = await startWithSent();
  const ids = Array.from({ length: 100 }, (_, index) => `photo-${index}`);
  library.markSent(ids, editor.editChangesUntilNow());
  const write = vi.spyOn(localStorage, 'setItem');
  editor.copyCurrentEditSettings();
  void editor.applyCopiedEditToPhotoIds(ids);
  await pass(1000);
  expect(ids.every(isOpenAgain)).toBe(true);
  expect(write.mock.calls.length).toBeLessThan(20);
  expect(JSON.parse(write.mock.lastCall![1])).toMatchObject({ 'photo-0': true, 'photo-99': true });
});
