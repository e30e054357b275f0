/*
 * Plays a seeded run of work during which faults strike, and gathers what turned out wrong. Each
 * round starts some work, waits up to six seconds, takes the next fault and lets the day survive
 * it; a delivery closes the run. Findings pile up in one list, which decides at the end between
 * success and an error that names the seed.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { randomFrom } from '../culling/bursts';
import { startDay, type Ending } from './day';
import { NO_FAULT } from './faults';

export const usage = {
  text: `Usage: npm run faults [ROUNDS] [SEED] [WORD]
Works as a photographer would while things go wrong, and tells what was lost. ROUNDS are 20 without a number. The same
SEED makes the same choices; of the faults, only those come whose names have the WORD.`,
  // Digits only in the first two places, then a word without a leading dash: "20 7 disk" passes, a
  // fourth argument doesn't.
  takes: (arg: string, place: number) =>
    place < 2 ? /^\d+$/.test(arg) : place === 2 && !arg.startsWith('-'),
};

/** Pictures of the screen after a fault go into the folder, and what the application has kept. */
export async function run(
  [rounds = '20', seed = String(Date.now() % 100_000), word = '']: string[],
  folder: string,
) {
  await mkdir(folder, { recursive: true });
  console.log(`${rounds} rounds, seed ${seed}`);
  const random = randomFrom(Number(seed));
  const found: string[] = [];
  const report = (when: string, wrong: string[]) => {
    for (const text of wrong) console.log(`   ${text}`);
    found.push(...wrong.map((text) => `${when}: ${text}`));
  };
  // Handed to startDay, not returned by it, so that whatever it has put there can still be ended
  // if it throws halfway.
  const endings: Ending[] = [];
  let struck = 0;
  try {
    const day = await startDay(random, word, endings);
    try {
      for (let round = 1; round <= Number(rounds); round++) {
        // From 1 to 6: a random 0.5 gives 1 + floor(3) = 4. The work is still under way when the
        // fault comes.
        const work = day.work(1 + Math.floor(6 * random()));
        await pause(random() * 6000);
        const fault = day.nextFault();
        if (fault !== NO_FAULT) struck++;
        console.log(`${new Date().toTimeString().slice(0, 8)} ${round}: ${fault.name}`);
        const wrong = await day.survive(fault, work);
        if (wrong.length > 0) await day.photograph(join(folder, `${seed}-${round}.png`));
        report(`round ${round}, after ${fault.name}`, wrong);
      }
      report('at the end', await day.deliver());
    } catch (error) {
      await day.photograph(join(folder, `${seed}.png`));
      // Counts as a finding, so the data is kept and the run fails below.
      report('broken off', [(error as Error).message]);
    }
    if (found.length > 0) await day.keepData(join(folder, `${seed}-data`));
  } finally {
    for (const end of endings.reverse()) await end();
  }
  // With a word that fits no fault, every round would pass undisturbed and look like a success.
  if (struck === 0 && found.length === 0) throw new Error(`No fault came whose name has "${word}"`);
  if (found.length > 0)
    throw new Error(`${found.length} faults (seed ${seed}, data in ${folder})\n${found.join('\n')}`);
  console.log('nothing was lost, and nothing is wrong');
}
