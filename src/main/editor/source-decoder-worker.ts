import type { SourceReply, SourceRequest } from './source-decoder';
import { decodeSamples } from './decode-preview';
import { writeFrame } from './frame-exchange';

/** Where the main process has opened the shared memory. */
const FRAMES_FD = 4;

process.on('message', (message) => void answer(message as SourceRequest));
process.on('disconnect', () => process.exit());

async function answer({ sourcePath, options }: SourceRequest) {
  let reply: SourceReply;
  try {
    const { samples, ...decoded } = await decodeSamples(sourcePath, Infinity, options);
    const { buffer, byteOffset, byteLength, BYTES_PER_ELEMENT: sampleBytes } = samples;
    await writeFrame(FRAMES_FD, 0, new Uint8Array(buffer, byteOffset, byteLength));
    reply = { ok: true, ...decoded, sampleBytes };
  } catch (error) {
    reply = { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
  process.send!(reply);
}
