import { expect, test, vi } from 'vitest';
import type { ExportImageRequest } from '#shared/export-types';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

test('the open photo is exported as it is seen, and named though another one is opened meanwhile', async () => {
  const requests: ExportImageRequest[] = [];
  let answer: string | null | Error = '/out/a.jpg';
  const { editor, open, pass } = await startEditor({
    'editor:exportImage': async (request) => {
      requests.push(request);
      await new Promise((resolve) => setTimeout(resolve, 500));
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const { useLibraryStore } = await import('../library');
  await open(photo('a'));
  const session = editor.currentPreviewSessionId();
  editor.setParam('exposure', 0.4);
  editor.rotateClockwise();
  editor.setAspectPreset('1:1');
  editor.patchExportWatermark({ enabled: true, imagePath: ' ' });
  void editor.exportImage('jpeg', 90, { alsoExportClean: true });
  void editor.exportImage('png', 90);
  await open(photo('b'));
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({
    params: { exposure: 0.4 },
    geometry: { rotation: 90, crop: { width: 1, height: expect.closeTo(2 / 3) } },
    alsoExportClean: false,
    suggestedFileName: 'a.jpg',
    previewSessionId: session,
  });
  expect(requests[0].watermark).toBeUndefined();
  expect(editor).toMatchObject({ exportStatus: 'idle', lastExportPath: '/out/a.jpg' });
  expect(useLibraryStore().exportedIds).toEqual(['a']);

  answer = null;
  editor.finishCrop();
  editor.patchExportWatermark({ imagePath: '/logo.png' });
  void editor.exportImage('webp', 80, { alsoExportClean: true, destDir: '/out', suggestedFileName: 'x' });
  await pass(1000);
  expect(requests[1]).toMatchObject({
    geometry: { crop: { width: 1 } },
    watermark: { imagePath: '/logo.png' },
    alsoExportClean: true,
    suggestedFileName: 'x',
  });
  expect(editor).toMatchObject({ exportStatus: 'idle', lastExportPath: null, exportError: null });

  answer = new Error('磁盘已满');
  vi.spyOn(console, 'error').mockReturnValue();
  void editor.exportImage('jpeg', 90);
  await pass(1000);
  expect(editor).toMatchObject({ exportStatus: 'error', exportError: '磁盘已满' });
  expect(useLibraryStore().exportedIds).toEqual(['a']);

  answer = '/out/c.jpg';
  void editor.openPhoto(photo('c'));
  void editor.exportImage('jpeg', 90);
  await pass(2000);
  expect(editor).toMatchObject({ exportStatus: 'idle', lastExportPath: '/out/c.jpg' });
});

test('the preflight names the photos whose faces or pose are not known', async () => {
  const { editor, open, files, pass } = await startEditor();
  await open(photo('b'));
  void editor.patchParams({ armSlim: 0.4 });
  await open(photo('a'));
  const told = async <Answer>(answer: Promise<Answer>) => (await pass(100), answer);
  // Those of another run lie in their files alone.
  const face = { centerX: 0.5, chinY: 0.6, width: 0.2, landmarks: [] };
  const params = { ...editor.params!, slimFace: 0.8 };
  files.set('found', { ...files.get('b')!, params, faceGeoms: [face] });
  files.set('nobody', { ...files.get('b')!, params });
  const all = ['a', 'b', 'found', 'nobody', 'never-seen'];
  const summary = await told(editor.collectBatchGeomPreflight(all, params));
  expect(summary).toMatchObject({ missingFaceCount: 4, missingPoseCount: 0, messages: [expect.any(String)] });
  expect(summary.issues.map(({ photoId }) => photoId)).not.toContain('found');
  expect((await told(editor.collectBatchGeomPreflightPerPhoto(all))).issues).toEqual([
    { photoId: 'b', code: 'MISSING_BODY_POSE', reason: 'MISSING_BODY_POSE' },
    { photoId: 'nobody', code: 'MISSING_FACE_GEOM', reason: 'MISSING_FACE_GEOM' },
  ]);
});
