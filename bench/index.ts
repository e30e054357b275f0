/*
 * Picks benchmarks by words, runs them one after another and prints all their rows in one table. A
 * word counts when it is part of a benchmark's name, and both usage and run go by that rule. After
 * the table comes a check of how quickly the machine fills new memory, with a note if that is slow
 * enough to distort the results.
 */
import { newFrame } from '#pellux-native';
import { MIB } from '#shared/byte-units';
import { album } from './album';
import { albumLooks } from './album-looks';
import { autoColor } from './auto-color';
import { beauty } from './beauty';
import { canvas } from './canvas';
import { culling } from './culling';
import { decode } from './decode';
import { delivery } from './delivery';
import { drag } from './drag';
import { exportBatch } from './export';
import { filmStrip } from './film-strip';
import { gallery } from './gallery';
import { grade } from './grade';
import { inspect } from './inspect';
import { library } from './library';
import { masks } from './masks';
import { printTable, type Benchmark } from './measure';
import { open } from './open';
import { people } from './people';
import { render } from './render';
import { reshape } from './reshape';
import { setUp } from './set-up';
import { sky } from './sky';
import { start } from './start';

/** In the order of the table: from the start of the application to the finished files. */
const benchmarks: Benchmark[] = [
  setUp,
  start,
  library,
  gallery,
  culling,
  decode,
  open,
  filmStrip,
  grade,
  autoColor,
  beauty,
  render,
  reshape,
  masks,
  sky,
  drag,
  canvas,
  inspect,
  people,
  exportBatch,
  album,
  delivery,
  albumLooks,
];

/**
 * The names come from the list above, so a benchmark added there shows up here by itself.
 */
export const usage = {
  text: `Usage: npm run bench [WORD ...]
Measures speed and memory beside their goals, of all subjects or of those whose names have one of the words:
${benchmarks.map(({ name }) => name).join(', ')}`,
  takes: (word: string) => benchmarks.some(({ name }) => name.includes(word)),
};

export async function run(words: string[]) {
  // No words choose everything. Several words are joined by "or", and the order stays that of the
  // list: "library export" and "export library" run alike.
  const chosen = benchmarks.filter(
    ({ name }) => words.length === 0 || words.some((word) => name.includes(word)),
  );
  const subjects = [];
  for (const { name, title, measure } of chosen) {
    console.log(`Measuring: ${name}`);
    // Awaited in turn, so that no benchmark takes processor time or memory from another.
    subjects.push({ title, rows: await measure() });
  }
  printTable(subjects);
  // Measured after the table is printed, so it can't disturb the benchmarks.
  const msPerMib = timeOfFreshMemory();
  if (msPerMib > 0.3) {
    console.log(
      `\nNew memory takes ${msPerMib.toFixed(1)} ms per MiB here, since this machine gives back at once what it doesn't use. ` +
        'Whatever works with new pictures is slower than on a usual computer, where it is under 0.1 ms.',
    );
  }
}

/**
 * The frame is made before the clock starts, so just the writing is timed. For example, 76.8 ms
 * for 256 MiB are 0.3 ms per MiB, the limit above which the note appears.
 */
function timeOfFreshMemory(): number {
  const mib = 256;
  const frame = newFrame((mib * MIB) / Float32Array.BYTES_PER_ELEMENT);
  const start = performance.now();
  frame.fill(0);
  return (performance.now() - start) / mib;
}
