import type { RawSourceMeta } from '#shared/decode-types';
import { processingFailureMessage } from '#shared/processing-failure';
import { reportAiFailure } from '../../ai/report-failure';
import { predictAutoColor, type AutoColor } from '../auto-color';
import { autoColorConditions } from '../auto-color-raw';
import type { Samples } from '../decode/photo-codec';

/** Without it, the file would not be what the user expects: it then fails, in the words of a batch's rows. */
export async function autoColorOfFile(whole: Samples, raw: RawSourceMeta | null): Promise<AutoColor> {
  try {
    return await predictAutoColor(whole, autoColorConditions(raw));
  } catch (error) {
    const { code } = reportAiFailure(error);
    const reason = code === 'AI_MODEL_MISSING' ? 'MODEL_MISSING' : 'MODEL_LOAD_FAILED';
    throw new Error(`${reason}: ${processingFailureMessage(reason)}`, { cause: error });
  }
}
