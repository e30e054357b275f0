import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mobileSamEncoderOnnxPath } from '../src/main/editor/mobile-sam';
import { encodeMobileSam } from '../src/main/editor/mobile-sam-engine';
import { boxMean } from '../src/main/editor/sky/planes';
import knowledge from '../src/main/editor/sky/sky-cells.json';
import { CELLS, NUMBERS, skyOdds } from '../src/main/editor/sky/sky-cells';
import { loadFloatRgb } from './picture-files';
import { createChance } from './sky/teach';
import { teachLeaves, type Cells } from './sky/teach-leaves';

/**
 * `npm run sky:learn-leaves PHOTOS` teaches which cells of the encoder's answer show leaves and twigs. The folder holds
 * photographs and `leaves.json`, which tells by some areas where these are, and where they aren't.
 */

const LEARNT = 'src/main/editor/sky/leaf-cells.json';
/** Cells that count in each photo, of each kind. */
const MOST = 150;
/** Those near the sky matter most. */
const [NEAR, NEAR_WEIGHT] = [5, 3];

/** In fractions of the photo: left, top, right, bottom. */
type Area = [number, number, number, number];
type Areas = Record<string, { leaves?: Area[]; rest?: Area[] }>;

export async function run(folder?: string) {
  if (!folder) throw new Error('npm run sky:learn-leaves PHOTOS');
  const areas = JSON.parse(await readFile(join(folder, 'leaves.json'), 'utf8')) as Areas;
  const chance = createChance(1);
  const samples: Cells[] = [];
  for (const [file, { leaves = [], rest = [] }] of Object.entries(areas)) {
    const { rgb, width, height } = await loadFloatRgb(join(folder, file), 1024);
    const seen = await encodeMobileSam(mobileSamEncoderOnnxPath(), rgb, width, height);
    const odds = skyOdds(seen, knowledge);
    const isSky = odds.data.map((value) => Number(value > 0.5));
    const near = boxMean(isSky, odds, NEAR);
    const isWithin = (at: number) => {
      const [x, y] = [(at % odds.width) + 0.5, Math.floor(at / odds.width) + 0.5];
      const [across, down] = [x / odds.width, y / odds.height];
      return ([left, top, right, bottom]: Area) =>
        across > left && across < right && down > top && down < bottom;
    };
    for (const isLeaves of [true, false]) {
      const own = isLeaves ? leaves : rest;
      const cells = [...odds.data.keys()].filter((at) => !isSky[at] && own.some(isWithin(at)));
      for (const isNear of [true, false]) {
        const chosen = cells
          .filter((at) => near[at] > 0.02 === isNear)
          .map((at) => ({ at, place: chance() }))
          .sort((a, b) => a.place - b.place)
          .slice(0, MOST);
        if (chosen.length < 4) continue;
        const numbers = new Float32Array(chosen.length * NUMBERS);
        chosen.forEach(({ at }, i) => {
          const cell = Math.floor(at / odds.width) * CELLS + (at % odds.width);
          for (let k = 0; k < NUMBERS; k++)
            numbers[i * NUMBERS + k] = seen.embeddings[k * CELLS * CELLS + cell];
        });
        samples.push({ numbers, isLeaves, weight: isNear ? NEAR_WEIGHT : 1 });
      }
    }
  }
  await writeFile(LEARNT, `${JSON.stringify(teachLeaves(samples))}\n`);
}
