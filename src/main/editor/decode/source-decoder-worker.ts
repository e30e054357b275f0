import { failureOf } from '#shared/error-message';
import { FRAMES_FD } from '../../fork-program';
import type { SourceReply, SourceRequest } from './source-decoder';
import { decodeSamples } from '../decode-preview';
import { writeSamples } from './frame-exchange';

process.on('message', (message) => void answer(message as SourceRequest));
process.on('disconnect', () => process.exit());

async function answer({ sourcePath, options }: SourceRequest) {
  let reply: SourceReply;
  try {
    const { samples, ...decoded } = await decodeSamples(sourcePath, Infinity, options);
    reply = { ok: true, ...decoded, sampleBytes: await writeSamples(FRAMES_FD, samples) };
  } catch (error) {
    reply = { ok: false, failure: failureOf(error) };
  }
  // The application may have ended meanwhile.
  process.send!(reply, undefined, undefined, () => {});
}
