import { createQueues } from '#shared/queues';

const files = createQueues<string>();

/** Operations on one file follow each other in the order of the calls, so that the newest content is the one that stays. */
export const { inTurn } = files;

/** For the end of the process, which must not overtake what is on its way to the disk. */
export async function turnsDone() {
  await Promise.allSettled(files.last.values());
}
