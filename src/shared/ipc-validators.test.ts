import { describe, expect, test } from 'vitest';
import { validatePersistedPhotoEdit, validatePhotoId, validateRenderPreviewRequest } from './ipc-validators';

test('photo ids can name a file in one folder only', () => {
  const taken = ['safe-id', '3f2504e0-4f89-41d3-9a0c-0305e82c3301', 'L1VzZXJz_-9'];
  const refused = ['a/b', 'a\\b', '..', '../etc/passwd', 'C:x', 'a\0', 'a\n', '', 7, null, undefined];
  expect(taken.filter((id) => !validatePhotoId(id).ok)).toEqual([]);
  expect(refused.filter((id) => validatePhotoId(id).ok)).toEqual([]);
});

test.each([
  ['an edit with a manual layer', { manualDelta: { exposure: 0.1 } }, true],
  ['an edit without layers', {}, true],
  ['a later schema', { gradeSchemaVersion: 3 }, false],
  ['a list as manual layer', { manualDelta: [1, 2] }, false],
  ['no parameters', { params: undefined }, false],
  ['no geometry', { geometry: null }, false],
])('%s', (_name, fields, ok) => {
  const edit = { params: {}, geometry: {}, gradeSchemaVersion: 2, ...fields };
  expect(validatePersistedPhotoEdit(edit).ok).toBe(ok);
});

describe('render requests', () => {
  const request = {
    renderRequestId: 'r1',
    paramsRevision: '0',
    geometry: { projectId: 'p', photoId: 'ph', previewSessionId: 's', previewWidth: 10, previewHeight: 10 },
  };

  test.each([
    {},
    { previewPass: 'drag' },
    { previewPass: 'settle', settleReason: 'pointer', deferHeavyMattes: true },
    { previewPass: undefined, displayGeometry: { rotation: 90 } },
  ])('taken whole with %o', (fields) => {
    const sent = { ...request, ...fields };
    expect(validateRenderPreviewRequest(sent)).toEqual({ ok: true, value: sent });
  });

  test.each([
    { renderRequestId: undefined },
    { paramsRevision: 1 },
    { geometry: undefined },
    { geometry: { ...request.geometry, previewSessionId: '' } },
    { previewPass: 'nope' },
    { settleReason: 'click' },
    { packed: 'yes' },
  ])('refused with %o', (fields) => {
    expect(validateRenderPreviewRequest({ ...request, ...fields }).ok).toBe(false);
  });
});
