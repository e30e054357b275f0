/*
 * Answers a message from the parent process with one decoded photo. The samples go into shared
 * memory at the place the request names, with the small picture behind them if one is wanted;
 * sizes and metadata travel back as the reply. A failed decode becomes a reply too, so that the
 * parent's wait ends.
 */
import { freeMemory } from '#pellux-native';
import { failureOf } from '#shared/error-message';
import { FRAMES_FD } from '../../fork-program';
import type { PlacedRequest, SourceReply } from './source-decoder';
import { decodeSamples } from '../decode-preview';
import { fitFrame } from '../findings/frames';
import { writeSamples } from './frame-exchange';

process.on('message', (message) => void answer(message as PlacedRequest));
process.on('disconnect', () => process.exit());

async function answer({ sourcePath, options, smallEdge, place }: PlacedRequest) {
  let reply: SourceReply;
  try {
    const { samples, ...decoded } = await decodeSamples(sourcePath, Infinity, options);
    const small = smallEdge ? await fitFrame({ samples, ...decoded }, smallEdge) : undefined;
    // Awaited before the samples are freed below. Place 1 is written to the descriptor after
    // FRAMES_FD.
    const sampleBytes = await writeSamples(FRAMES_FD + place, samples, ...(small ? [small.rgb] : []));
    // Its memory is the next one's.
    if (samples instanceof Float32Array) freeMemory(samples.buffer as ArrayBuffer);
    reply = {
      ok: true,
      ...decoded,
      sampleBytes,
      ...(small && { small: { width: small.width, height: small.height } }),
    };
  } catch (error) {
    reply = { ok: false, failure: failureOf(error) };
  }
  // The application may have ended meanwhile.
  process.send!(reply, undefined, undefined, () => {});
}
