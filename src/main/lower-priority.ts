import type { ChildProcess } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { constants, setPriority } from 'node:os';

/** For work that nobody waits for at the screen. */
export function lowerPriority({ pid }: ChildProcess) {
  if (!pid) return;
  try {
    for (const thread of threadsOf(pid)) setPriority(thread, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already.
  }
}

/** Linux gives each of them a priority of its own, which those that it starts later take over. */
const threadsOf = (pid: number) =>
  process.platform === 'linux' ? readdirSync(`/proc/${pid}/task`).map(Number) : [pid];
