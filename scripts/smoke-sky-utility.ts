import { resolve } from 'node:path';
import { skyMattingOnnxPath } from '../src/main/editor/sky-matting';
import { bytesOf, type WorkerReplyMessage } from '../src/main/editor/sky-matting-protocol';
import { forkProgram } from '../src/main/fork-program';

const [WIDTH, HEIGHT] = [320, 240];
const SKY = [0.55, 0.72, 0.92];
const GROUND = [0.25, 0.3, 0.22];
const TIMEOUT_MS = 45_000;

/** Asks the built sky worker for one matte, as the application does. */
export async function run() {
  const worker = forkProgram(resolve('out/main/sky-matting-worker.js'), [], {});
  const rgb = Float32Array.from({ length: 3 * WIDTH * HEIGHT }, (_, i) =>
    i < 3 * WIDTH * 96 ? SKY[i % 3] : GROUND[i % 3],
  );
  worker.on('spawn', () =>
    worker.send({ id: 1, onnxPath: skyMattingOnnxPath(), width: WIDTH, height: HEIGHT, rgb: bytesOf(rgb) }),
  );
  process.exitCode = await new Promise<number>((settle) => {
    const timer = setTimeout(() => {
      console.error('UTILITY_SKY_TIMEOUT');
      settle(3);
    }, TIMEOUT_MS);
    worker.on('exit', (code) => {
      clearTimeout(timer);
      console.error('UTILITY_SKY_EXIT', code);
      settle(2);
    });
    worker.on('message', (reply: WorkerReplyMessage) => {
      clearTimeout(timer);
      worker.removeAllListeners('exit');
      if (reply.ok) console.log('UTILITY_SKY_OK', reply.ok, reply.width, reply.height, reply.data.byteLength);
      else console.error(reply.error);
      settle(reply.ok ? 0 : 1);
    });
  });
  worker.removeAllListeners('exit');
  worker.kill();
}
