import type { WorkerReply, WorkerRequest } from './decode-preview-process-host';
import { decodePreviewSource } from './decode-preview';
import { writeFrame } from './frame-exchange';

/** Where the main process has opened the shared frames. */
const FRAMES_FD = 4;

/** Decodes for the main process, all requests side by side; it ends with the main process. */
process.on('message', (message) => void answer(message as WorkerRequest));
process.on('disconnect', () => process.exit());

async function answer({ id, slot, sourcePath, longEdge, options }: WorkerRequest) {
  let reply: WorkerReply;
  try {
    const { width, height, rgb, raw } = await decodePreviewSource(sourcePath, longEdge, options);
    await writeFrame(FRAMES_FD, slot, new Uint8Array(rgb.buffer, rgb.byteOffset, rgb.byteLength));
    reply = { id, ok: true, width, height, raw };
  } catch (error) {
    reply = { id, ok: false, error: error instanceof Error ? error.message : String(error) };
  }
  process.send!(reply);
}
