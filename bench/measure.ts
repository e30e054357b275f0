import { summarizeDurations } from '#shared/preview-perf-metrics';

/** One subject; it answers a row for each figure it has. */
export interface Benchmark {
  /** What to call it by: `npm run bench NAME`. */
  name: string;
  title: string;
  measure(): Promise<Row[]>;
}

export interface Row {
  what: string;
  unit: 'ms' | 'MiB' | 'KB';
  values: number[];
  /** Which figure the goal speaks of. */
  goal?: { at: 'median' | 'p95' | 'max'; value: number };
}

/** Times whose median has a goal, as most have. */
export const medianRow = (what: string, values: number[], goal: number): Row => ({
  what,
  unit: 'ms',
  values,
  goal: { at: 'median', value: goal },
});

/** What the hand feels each time: nearly every one has to keep the goal. */
export const p95Row = (what: string, values: number[], goal: number): Row => ({
  what,
  unit: 'ms',
  values,
  goal: { at: 'p95', value: goal },
});

export function printTable(subjects: readonly { title: string; rows: readonly Row[] }[]) {
  const width = Math.max(...subjects.flatMap(({ rows }) => rows.map(({ what }) => what.length))) + 2;
  const print = (what: string, figures: string[], goal: string) =>
    console.log(
      `${what.padEnd(width)}${figures.map((figure) => figure.padStart(11)).join('')}   ${goal}`.trimEnd(),
    );

  print('', ['median', 'p95', 'max', 'runs'], 'goal');
  for (const { title, rows } of subjects) {
    console.log(`\n${title}`);
    for (const { what, unit, values, goal } of rows) {
      const { p50: median, p95, max, count } = summarizeDurations(values);
      const shown = [median, p95, max].map((value) => `${value.toFixed(1)} ${unit}`);
      const isMet = goal && count > 0 && { median, p95, max }[goal.at] <= goal.value;
      const told = goal ? `${isMet ? 'met   ' : 'MISSED'} ${goal.at} ${goal.value} ${unit}` : '';
      print(`  ${what}`, [...shown, `${count}`], told);
    }
  }
}

/** Of memory, from the third quarter to the last one. Medians, since each photo's frames come and go. */
export function growthOf(samples: number[]) {
  const quarter = Math.floor(samples.length / 4);
  const medianOf = (part: number[]) => summarizeDurations(part).p50;
  return medianOf(samples.slice(-quarter)) - medianOf(samples.slice(-2 * quarter, -quarter));
}

export async function timeOf(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** What something costs. With it and without in turn, so that whatever else the machine does hits them alike. */
export async function timeDifference(
  { count, warmUp }: { count: number; warmUp: number },
  run: (withIt: boolean, index: number) => Promise<unknown>,
): Promise<number[]> {
  const more: number[] = [];
  for (let index = 0; index < count + warmUp; index++) {
    const without = await timeOf(() => run(false, index));
    more.push((await timeOf(() => run(true, index))) - without);
  }
  return more.slice(warmUp);
}
