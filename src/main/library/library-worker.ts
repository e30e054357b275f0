import { errorMessage } from '#shared/error-message';
import { libraryTasks } from './library-tasks';
import type { WorkerReply, WorkerRequest } from './worker-process';

const tasks = libraryTasks as Record<string, (...args: never[]) => Promise<unknown>>;

process.on('message', (message) => void answer(message as WorkerRequest));
process.on('disconnect', () => process.exit());

async function answer({ id, task, args }: WorkerRequest) {
  let reply: WorkerReply;
  try {
    reply = { id, result: await tasks[task](...(args as never[])) };
  } catch (error) {
    reply = { id, error: errorMessage(error) };
  }
  // The application may have ended meanwhile.
  process.send!(reply, undefined, undefined, () => {});
}
