/*
 * Renders the first chart with the presets that need neither ML nor a style LUT and holds the
 * result against the committed run. compareRuns gives the verdicts, which are then cut down to
 * what was rendered here, and describeChanges supplies the message for a failure. A second,
 * smaller render into the same folder checks that the record keeps its earlier renders.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { describeChanges } from './changes';
import { CHARTS } from './charts';
import { compareRuns } from './compare-golden';
import { committedRun } from './files';
import { makeCharts } from './make-charts';
import { PRESETS } from './presets';
import { readRun } from './run-record';

const folder = await mkdtemp(join(tmpdir(), 'golden-'));
afterAll(() => rm(folder, { recursive: true }));

test('pictures look as they did when the golden run was committed', async () => {
  // The engine reads it while it loads.
  vi.stubEnv('PELLUX_PARITY_MODE', '1');
  const { chartsIn, renderRun } = await import('./render-golden');
  const charts = join(folder, 'charts');
  await makeCharts(charts, CHARTS.slice(0, 1));
  const inputs = await chartsIn(charts);
  const now = join(folder, 'now');
  // For a look, people are searched first: that takes longer than all the rest.
  const presets = PRESETS.filter(({ needsMl, params }) => !needsMl && !params.styleLutPath);
  const { renders } = await renderRun(now, 'now', presets, inputs);
  expect(renders).toHaveLength(presets.length);

  const { report } = await compareRuns(committedRun, now, join(folder, 'report'));
  // The committed run leads the comparison, so each of its renders not repeated here comes back as
  // an ERROR and is dropped.
  const entries = report.entries.filter(({ file }) => renders.some((render) => render.file === file));
  // Stricter than the command: REVIEW and VACUOUS count as wrong too.
  const wrong = entries.flatMap(({ verdict, file }) => (verdict === 'PASS' ? [] : [file]));
  const advice = `${describeChanges({ ...report, entries }).join('\n')}\nA wanted change? npm run parity:renew`;
  expect(wrong, advice).toEqual([]);
  // A preset the committed run doesn't have yet gets no entry at all and would go unnoticed
  // without this count.
  expect(entries).toHaveLength(presets.length);

  // What a later run doesn't render stays in the record.
  await renderRun(now, 'now', presets.slice(1, 2), inputs);
  expect((await readRun(now)).renders).toHaveLength(presets.length);
});
