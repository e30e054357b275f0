import { failureOf } from '#shared/error-message';
import { FRAMES_FD } from '../fork-program';
import { decodeRegionSamples, decodeSamples, previewCap } from './decode-preview';
import { writeSamples } from './decode/frame-exchange';
import type { WorkerReply, WorkerRequest } from './decode/preview-decoder';

/** Decodes for the main process, all requests side by side; it ends with the main process. */
process.on('message', (message) => void answer(message as WorkerRequest));
process.on('disconnect', () => process.exit());

async function answer({ id, slot, sourcePath, longEdge, options, region }: WorkerRequest) {
  let reply: WorkerReply;
  try {
    const { samples, ...decoded } = region
      ? await decodeRegionSamples(sourcePath, region)
      : await decodeSamples(sourcePath, previewCap(longEdge), options);
    reply = { id, ok: true, ...decoded, sampleBytes: await writeSamples(FRAMES_FD + slot, samples) };
  } catch (error) {
    const { message, code } = failureOf(error);
    reply = { id, ok: false, error: message, code };
  }
  // The application may have ended meanwhile.
  process.send!(reply, undefined, undefined, () => {});
}
