import type { ChildProcess } from 'node:child_process';
import { constants, setPriority } from 'node:os';

/** For work that nobody waits for at the screen. Threads take it over from the process that starts them. */
export function lowerPriority({ pid }: ChildProcess) {
  if (!pid) return;
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already.
  }
}
