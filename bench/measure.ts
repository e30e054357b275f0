/** One subject; it answers a row for each figure it has. */
export interface Benchmark {
  name: string;
  measure(): Promise<Row[]>;
}

export interface Row {
  what: string;
  unit: 'ms' | 'MiB';
  values: number[];
  /** Which figure the goal speaks of. */
  goal?: { at: 'median' | 'p95' | 'max'; value: number };
}

/** Nearest rank: always one of the values. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b);
  return sorted[Math.max(0, Math.ceil(share * sorted.length) - 1)] ?? NaN;
}

export function printTable(rows: readonly Row[]) {
  console.table(
    Object.fromEntries(
      rows.map(({ what, unit, values, goal }) => {
        const figures = {
          median: percentile(values, 0.5),
          p95: percentile(values, 0.95),
          max: percentile(values, 1),
        };
        const shown = (value: number) => `${value.toFixed(1)} ${unit}`;
        return [
          what,
          {
            median: shown(figures.median),
            p95: shown(figures.p95),
            max: shown(figures.max),
            runs: values.length,
            goal: goal ? `${goal.at} ${goal.value} ${unit}` : '',
            met: goal ? (figures[goal.at] <= goal.value ? 'yes' : 'NO') : '',
          },
        ];
      }),
    ),
  );
}
