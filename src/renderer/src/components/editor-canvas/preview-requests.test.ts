/*
 * Runs usePreviewRequests with a real library and editor store, and swaps file names beneath a
 * selected photo whose id stays the same.
 */
import { expect, test, vi } from 'vitest';
import { effectScope, ref } from 'vue';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

test('a photo whose file has another name now is opened anew, as another one may have taken its old name', async () => {
  // Vue warns about lifecycle hooks outside a component; onMounted doesn't run here, so it is the
  // watcher on the selection that opens the photo.
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.stubGlobal('devicePixelRatio', 1);
  const { editor, pass, shown } = await startEditor();
  const { useLibraryStore } = await import('../../stores/library');
  const { usePreviewRequests } = await import('./preview-requests');
  const library = useLibraryStore();
  const scope = effectScope();
  scope.run(() => usePreviewRequests({ stageSize: ref({ width: 900, height: 600 }), pictureEdge: ref(900) }));

  library.photos = [photo('a'), photo('b')];
  library.selectPhoto('a');
  await pass(2000);
  editor.setParam('exposure', 0.4);
  await pass(1000);
  // Photo b now has a's old path, so only comparing the files, not the ids, reveals the change.
  library.photos = [photo('a', { path: '/photos/c.jpg' }), photo('b', { path: '/photos/a.jpg' })];
  await pass(2000);
  expect([editor.photo?.path, shown()]).toEqual(['/photos/c.jpg', { path: '/photos/c.jpg', exposure: 0.4 }]);
  scope.stop();
});
