import type { DecodeReply, DecodeRequest } from './decode-preview-process-host';
import { decodePreviewSource } from './decode-preview';

/** Decodes for the main process, all requests side by side; it ends with the main process. */
process.on('message', (message) => void answer(message as DecodeRequest));
process.on('disconnect', () => process.exit());

async function answer({ id, sourcePath, longEdge, options }: DecodeRequest) {
  let reply: DecodeReply;
  try {
    const { width, height, rgb, raw } = await decodePreviewSource(sourcePath, longEdge, options);
    reply = {
      id,
      ok: true,
      width,
      height,
      rgb: Buffer.from(rgb.buffer, rgb.byteOffset, rgb.byteLength),
      raw,
    };
  } catch (error) {
    reply = { id, ok: false, error: error instanceof Error ? error.message : String(error) };
  }
  process.send!(reply);
}
