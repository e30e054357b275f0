import { ref, watch, type Ref } from 'vue';
import { errorMessage } from '#shared/error-message';
import type { MessageFromVision, MessageToVision, VisionTasks } from './vision-tasks';

/** Runs a task in the worker; pictures and planes are copied there. */
export type RunVision<Tasks extends VisionTasks> = <Name extends keyof Tasks & string>(
  task: Name,
  ...args: Parameters<Tasks[Name]>
) => Promise<Awaited<ReturnType<Tasks[Name]>>>;

/**
 * The vision models hold up the thread that they run on: they have a worker, which hands its tasks to `serveVision`.
 * It starts with the first task. After a crash the next one starts it anew. It rests while `isPaused`.
 */
export function createVisionWorker<Tasks extends VisionTasks>(
  start: () => Worker,
  isPaused: Readonly<Ref<boolean>> = ref(false),
): RunVision<Tasks> {
  let worker: Worker | null = null;
  watch(isPaused, (pause) => worker?.postMessage({ pause } satisfies MessageToVision), { flush: 'sync' });
  let lastId = 0;
  const waiting = new Map<number, { resolve(result: never): void; reject(reason: Error): void }>();

  function open(): Worker {
    const opened = start();
    const tell = (message: MessageToVision) => opened.postMessage(message);
    opened.onmessage = async ({ data }: MessageEvent<MessageFromVision>) => {
      if ('file' in data) {
        const { file } = data;
        return tell(await fetchFile(file).then((blob) => ({ file, blob }), failure(file)));
      }
      const { resolve, reject } = waiting.get(data.id)!;
      waiting.delete(data.id);
      if ('error' in data) reject(new Error(data.error));
      else resolve(data.result as never);
    };
    opened.onerror = ({ message }) => {
      opened.terminate();
      worker = null;
      for (const { reject } of waiting.values()) reject(new Error(message || 'the vision worker has ended'));
      waiting.clear();
    };
    tell({ pause: isPaused.value });
    return opened;
  }

  return (task, ...args) =>
    new Promise((resolve, reject) => {
      worker ??= open();
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      worker.postMessage({ id, task, args } satisfies MessageToVision);
    });
}

const failure = (file: string) => (error: unknown) => ({ file, error: errorMessage(error) });

/** A worker can't reach the application's own files. */
async function fetchFile(file: string): Promise<Blob> {
  const response = await fetch(`pellux-asset://mediapipe/${file}`);
  if (!response.ok) throw new Error(`${file}: ${response.status}`);
  return response.blob();
}
