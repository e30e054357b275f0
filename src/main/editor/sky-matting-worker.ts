import { errorMessage } from '#shared/error-message';
import { computeSkyMatte } from './sky-matting-engine';
import {
  bytesOf,
  floatsOf,
  type WorkerReplyMessage,
  type WorkerRequestMessage,
} from './sky-matting-protocol';

/** One after the other: each run takes all that the machine can give. */
let last: Promise<void> = Promise.resolve();

process.on('disconnect', () => process.exit());
process.on('message', (message) => {
  last = last.then(async () => {
    const reply = await answer(message as WorkerRequestMessage);
    process.send!(reply, undefined, undefined, () => {});
  });
});

async function answer({
  id,
  onnxPath,
  width,
  height,
  rgb,
}: WorkerRequestMessage): Promise<WorkerReplyMessage> {
  try {
    const matte = await computeSkyMatte(onnxPath, floatsOf(rgb), width, height);
    return { id, ok: true, width: matte.width, height: matte.height, data: bytesOf(matte.data) };
  } catch (error) {
    return { id, ok: false, error: errorMessage(error) };
  }
}
