import type { RawDecodeOptions } from '#shared/editor-types';
import type { FindingName } from '#shared/findings';
import type { ProcessParams } from '#shared/process-params';
import { neededFindings } from '#shared/stages';
import { startSourceDecoder } from '../decode/source-decoder';
import { loadModelsForFile } from '../findings/photo-findings';
import { getCachedStyleLut } from '../style-lut-presets';
import { holdExportMemory } from './memory';

/** So long the user may look at the export's dialog. */
const PATIENCE_MS = 60_000;

/** Starts and loads what the first photo of an export would have to wait for. */
export const prepareExport = (params: Partial<ProcessParams>, sourcePath: string): Promise<void> =>
  holdExportMemory(async () => {
    startSourceDecoder();
    await loadForEdit(params, neededFindings(params), sourcePath, {}, { rehearse: true });
  }, PATIENCE_MS);

/** What an edit reads and who looks for what it needs, while the photo itself isn't there yet. What fails, its use tells. */
export async function loadForEdit(
  { styleLutPath }: Partial<ProcessParams>,
  needed: readonly FindingName[],
  sourcePath: string,
  rawDecode: RawDecodeOptions,
  options?: { rehearse: boolean },
) {
  await Promise.allSettled([
    loadModelsForFile(needed, sourcePath, rawDecode, options),
    styleLutPath && getCachedStyleLut(styleLutPath),
  ]);
}
