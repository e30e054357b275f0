/*
 * Checks that what is prepared while the user chooses is really used by the batch: the photo is
 * decoded once for both, whichever edit develops it.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { defaultGeometry } from '#shared/editor-types';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { writeDng } from '../../../../tests/support/dng';
import { decodeSamples } from '../decode-preview';
import { getDefaultParams } from '../preview-session';
import { prepareBatchPhoto } from './batch-photo';
import { prepareExport } from './prepare';

// The real functions still run; the spy only counts their calls.
vi.mock('../decode-preview', { spy: true });

test('a batch takes the first photo as it was prepared, developed by its own edit or by that of all', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-prepare-'));
  const photo = join(folder, 'a.dng');
  await writeDng(photo, { width: 80, height: 60, rgb: new Uint8Array(80 * 60 * 3).fill(120) });
  // Differs from the defaults in temperature, so the two rounds below ask for different
  // developments.
  const warm = { ...getDefaultParams(), temperature: 30 };
  const edit: PersistedPhotoEdit = {
    params: warm,
    geometry: defaultGeometry(),
    autoColorApplied: false,
    cropCommitted: true,
    rawSource: 'libraw',
    gradeSchemaVersion: 2,
    updatedAt: 0,
  };
  const geometry = defaultGeometry();
  const shared = getDefaultParams();
  // With null, the preparation falls back on the photo's own edit, as the batch does in that mode.
  for (const [params, grade] of [
    [null, { mode: 'perPhotoEdits' }],
    [shared, { mode: 'sameParams', params: shared, geometry }],
  ] as const) {
    // Each round counts from zero.
    vi.mocked(decodeSamples).mockClear();
    await prepareExport(params, photo, async () => edit);
    const { drop } = await prepareBatchPhoto(photo, grade, async () => edit);
    drop();
    // Twice would mean that the batch had not found the prepared photo and decoded it anew.
    expect(decodeSamples, grade.mode).toHaveBeenCalledOnce();
  }
  await rm(folder, { recursive: true });
});
