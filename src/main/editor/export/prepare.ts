import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { rawDecodeOptions } from '#shared/raw-decode-options';
import { openEarly } from '../decode/source-decoder';
import { holdExportMemory } from './memory';
import { openForEdit } from './open-for-edit';

/** So long the user may look at the export's dialog. */
const PATIENCE_MS = 60_000;

/** Does for the first photo of an export, while the user chooses, all that doesn't depend on the choice. */
export const prepareExport = (
  given: Partial<ProcessParams> | null,
  sourcePath: string,
  readEdit: (sourcePath: string) => Promise<PersistedPhotoEdit | null>,
): Promise<void> =>
  holdExportMemory(async () => {
    const edit = await readEdit(sourcePath).catch(() => null);
    const params = given ?? edit?.params ?? {};
    const { temperature: wbTemperature = 0, tint: wbTint = 0 } = params;
    const rawDecode = { ...rawDecodeOptions(edit), wbTemperature, wbTint };
    const rotation = edit?.geometry.rotation;
    const { found } = await openForEdit(openEarly, { sourcePath, edit, rawDecode, params, rotation });
    await found;
  }, PATIENCE_MS);
