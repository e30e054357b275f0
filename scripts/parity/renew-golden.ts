/** `npm run parity:renew`: after a wanted change, what the product renders now becomes the committed run. */
import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { describeChanges } from './changes';
import { compareRuns } from './compare-golden';
import { committedRun, goldenRoot, reportsFolder, root, writeJson } from './files';
import { parityEnvironment, runTool } from './run-step';
import { readRun, RUN_RECORD } from './run-record';

const RENEWED = '_renewed';

/** The repository is read on other machines: its paths are told from its own folder. */
const withoutRoot = (value: unknown): unknown =>
  typeof value === 'string' && value.startsWith(root + sep)
    ? relative(root, value).replaceAll(sep, '/')
    : value;

async function relabel(folder: string, label: string) {
  const run = JSON.stringify(await readRun(folder), (_, value: unknown) => withoutRoot(value));
  await writeJson(join(folder, RUN_RECORD), { ...(JSON.parse(run) as object), label });
}

export async function run() {
  const renewed = join(goldenRoot, RENEWED);
  const before = join(goldenRoot, '_before');
  await rm(renewed, { recursive: true, force: true });
  const env = parityEnvironment(RENEWED);
  runTool('make-charts', [], env);
  runTool('render-golden', [], env);
  await relabel(renewed, 'committed');

  await rm(before, { recursive: true, force: true });
  if (existsSync(committedRun)) {
    await rename(committedRun, before);
    await relabel(before, 'before');
  }
  await rename(renewed, committedRun);
  console.log(`\n提交的金标已更新 → ${relative(root, committedRun)}`);
  if (!existsSync(before)) return;
  const { report, htmlPath } = await compareRuns(before, committedRun, join(reportsFolder, 'renewal'));
  console.log(`\n${describeChanges(report).join('\n')}\n\n看图 → ${htmlPath}\n请把上表写进这次改动的说明。`);
}
