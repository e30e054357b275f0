import { canvasMotion } from './canvas-motion';
import { decode } from './decode';
import { exportBatch } from './export';
import { gallery } from './gallery';
import { grade } from './grade';
import { library } from './library';
import { liveLoop } from './live-loop';
import { renders, session } from './session';
import { printTable, type Benchmark } from './measure';
import { retouch } from './retouch';

const benchmarks: Benchmark[] = [
  liveLoop,
  canvasMotion,
  retouch,
  session,
  renders,
  library,
  gallery,
  grade,
  decode,
  exportBatch,
];

/** Runs those whose name contains one of the given words, or all. */
export async function run(words: string[]) {
  const chosen = benchmarks.filter(
    ({ name }) => words.length === 0 || words.some((word) => name.includes(word)),
  );
  const rows = [];
  for (const { name, measure } of chosen) {
    console.log(`Measuring: ${name}`);
    rows.push(...(await measure()));
  }
  printTable(rows);
}
