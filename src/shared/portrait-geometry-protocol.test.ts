import { expect, test } from 'vitest';
import {
  acceptGeometrySnapshot,
  acceptRenderRequest,
  isPreviewSessionMatch,
  makeIdentityGeometryBinding,
  type RenderRequest,
} from './portrait-geometry-protocol';
import { buildReshapeEngineBinding } from './reshape-engine';

const geometry = makeIdentityGeometryBinding({
  projectId: 'local',
  photoId: 'photo',
  previewSessionId: 'session',
  previewWidth: 1600,
  previewHeight: 1067,
  geometryRevision: 3,
  sourceRevision: '1700000000000:1600',
});

test('portrait data of any other decode is refused', () => {
  expect(acceptGeometrySnapshot(geometry, structuredClone(geometry))).toEqual({ ok: true });
  expect(acceptGeometrySnapshot(geometry, { ...geometry, geometryRevision: 4 })).toEqual({
    ok: false,
    reason: 'GEOMETRY_REVISION_MISMATCH',
  });
  const others: Partial<typeof geometry>[] = [
    { photoId: 'other' },
    { previewSessionId: 'other' },
    { previewWidth: 1601 },
    { cropOrEditTransform: [1, 0, 0, 1, 10, 0] },
    { orientation: 6 },
    { sourceRevision: '1700000000001:1600' },
  ];
  for (const other of others) {
    expect(acceptGeometrySnapshot(geometry, { ...geometry, ...other }).ok, JSON.stringify(other)).toBe(false);
  }
});

test('a render request is matched with all that it was made for', () => {
  const reshapeEngine = buildReshapeEngineBinding({ slimJaw: 1 });
  const expected: RenderRequest = { renderRequestId: 'a', paramsRevision: '7', geometry, reshapeEngine };
  const answer = (change: Partial<RenderRequest>) => {
    const result = acceptRenderRequest(expected, { ...expected, ...change });
    return result.ok || result.reason;
  };
  expect(answer({})).toBe(true);
  expect(answer({ renderRequestId: 'b' })).toBe('RENDER_REQUEST_ID_MISMATCH');
  expect(answer({ paramsRevision: '8' })).toBe('PARAMS_REVISION_MISMATCH');
  expect(answer({ geometry: { ...geometry, geometryRevision: 4 } })).toBe('GEOMETRY_REVISION_MISMATCH');
  expect(answer({ reshapeEngine: null })).toBe('RESHAPE_ENGINE_MISMATCH');
  expect(answer({ reshapeEngine: buildReshapeEngineBinding({ slimJaw: 0.5 }) })).toBe(
    'RESHAPE_ENGINE_MISMATCH',
  );
});

test.each([
  [undefined, 'a', true],
  [null, null, true],
  ['', 'a', false],
  ['', '', false],
  ['a', 'a', true],
  ['a', 'b', false],
  ['a', null, false],
])('a request for session %j while %j is active', (incoming, active, matches) => {
  expect(isPreviewSessionMatch(incoming, active)).toBe(matches);
});
