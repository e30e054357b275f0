import { execFileSync } from 'node:child_process';

export interface RunningProcess {
  pid: number;
  command: string;
}

/**
 * The process and all that it has started, and those in turn. In a container, one that has ended may stay listed for
 * ever: it counts as gone.
 */
export function processesOf(pid: number): RunningProcess[] {
  const lines = execFileSync('ps', ['-eo', 'pid=,ppid=,stat=,args='], { encoding: 'utf8' })
    .trim()
    .split('\n');
  const all = lines
    .map((line) => {
      const [, own, parent, state, command] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/.exec(line)!;
      return { pid: Number(own), parent: Number(parent), state, command };
    })
    .filter(({ state }) => !state.startsWith('Z'));
  const family = new Set([pid]);
  // Children may stand before their parents.
  for (let before = 0; before < family.size;) {
    before = family.size;
    for (const one of all) if (family.has(one.parent)) family.add(one.pid);
  }
  return all.filter((one) => family.has(one.pid));
}
