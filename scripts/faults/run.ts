import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { removeDataDir } from '../../tests/support/app';
import { processesOf } from '../../tests/support/processes';
import { randomFrom } from '../culling/bursts';
import { startDay } from './day';

/** Pictures of the screen after a fault go into the folder. */
export async function run([rounds = 20, seed = Date.now() % 100_000]: number[], folder: string) {
  await mkdir(folder, { recursive: true });
  console.log(`${rounds} rounds, seed ${seed}`);
  const random = randomFrom(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const day = await startDay(pick, random);
  const faults: string[] = [];
  try {
    for (let round = 1; round <= rounds; round++) {
      const work = day.work(1 + Math.floor(6 * random()));
      await pause(random() * 6000);
      // A process that has just ended of its own accord can't be ended.
      const victim = pick(processesOf(day.pid()));
      const name = nameOf(victim.command);
      console.log(`${new Date().toTimeString().slice(0, 8)} ${round}: ends ${name}`);
      const found = await day.survive(() => process.kill(victim.pid, 'SIGKILL'), work);
      if (found.length > 0) await day.photograph(join(folder, `${seed}-${round}.png`));
      for (const fault of found) {
        faults.push(`round ${round}, after the end of ${name}: ${fault}`);
        console.log(`   ${fault}`);
      }
    }
    for (const fault of await day.deliver()) faults.push(`at the end: ${fault}`);
  } finally {
    await day.end();
  }
  if (faults.length > 0) throw new Error(`${faults.length} faults (seed ${seed})\n${faults.join('\n')}`);
  await removeDataDir(day.dataDir);
  console.log('nothing was lost, and nothing is wrong');
}

/** What a process is for, as far as its command line tells. */
function nameOf(command: string): string {
  const [, script] = /([\w-]+\/[\w-]+)\.m?js\b/.exec(command) ?? [];
  const [, type] = /--type=([\w-]+)/.exec(command) ?? [];
  const [, service] = /--utility-sub-type=([\w.]+)/.exec(command) ?? [];
  if (type) return `the browser's ${service ?? type}`;
  return command.includes('remote-debugging-pipe') ? 'the browser' : (script ?? command.slice(0, 40));
}
