import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

test('a comparison comes as soon as it can, whenever it was asked for, and a failed one on the next press', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  let fails = false;
  const { editor, open, pass } = await startEditor({
    'editor:renderOriginalPreview': () => {
      if (fails) throw new Error('out of memory');
      return { width: 6, height: 4, pixels: new Uint8ClampedArray(96), sourcePath: editor.photo!.path };
    },
  });
  const { useCompare } = await import('./compare');
  const scope = effectScope();
  const { compareEnabled, toggleCompare } = scope.run(useCompare)!;

  void editor.openPhoto(photo('a'));
  await pass(50);
  expect(editor.status).toBe('loading');
  toggleCompare();
  await pass(10);
  expect(compareEnabled.value).toBe(false);
  await pass(2000);
  expect(compareEnabled.value).toBe(true);

  fails = true;
  await open(photo('b'));
  expect(compareEnabled.value).toBe(false);
  toggleCompare();
  await pass(100);
  expect(compareEnabled.value).toBe(false);
  fails = false;
  toggleCompare();
  await pass(100);
  expect(compareEnabled.value).toBe(true);
  scope.stop();
});
