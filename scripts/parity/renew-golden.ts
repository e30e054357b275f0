/** `npm run parity:renew`: after a wanted change, what the product renders now becomes the committed run. */
import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { describeChanges } from './changes';
import { compareRuns } from './compare-golden';
import { committedRun, goldenRoot, reportsFolder, root, writeJson } from './files';
import { parityEnvironment, runTool } from './run-step';
import { readRun, RUN_RECORD, type RunRecord } from './run-record';

/**
 * Serves as the label of the run, and so as the name of its folder under goldenRoot, where run
 * picks it up.
 */
const RENEWED = '_renewed';

/** The repository is read on other machines: its paths are told from its own folder. */
const withoutRoot = (run: RunRecord): RunRecord =>
  JSON.parse(
    JSON.stringify(run, (_, value: unknown) =>
      typeof value === 'string' && value.startsWith(root + sep)
        ? relative(root, value).replaceAll(sep, '/')
        : value,
    ),
  ) as RunRecord;

/** What looks as before keeps its times too: a renewal shows only what has changed. */
function keepTimes(run: RunRecord, before: RunRecord | null): RunRecord {
  const renders = run.renders.map((render) => {
    const old = before?.renders.find(({ file }) => file === render.file);
    // With no earlier render both errors are undefined, but then the old hash is undefined as well
    // and differs from the new one, so a new file keeps its own times.
    const isSame =
      old?.error === undefined && render.error === undefined && old?.pixelHash === render.pixelHash;
    return isSame ? { ...render, ms: old.ms, renderedAt: old.renderedAt } : render;
  });
  return { ...run, renders };
}

export const usage = {
  text: `Usage: npm run parity:renew
Makes what the product renders now the committed golden run, after a wanted change.`,
};

export async function run() {
  const renewed = join(goldenRoot, RENEWED);
  const before = join(goldenRoot, '_before');
  // Removes what an earlier renewal has left. Otherwise the renderer would carry old entries over
  // into the new record, and the rename to _before would meet a full folder.
  for (const folder of [renewed, before]) await rm(folder, { recursive: true, force: true });
  const env = parityEnvironment(RENEWED);
  runTool('make-charts', [], env);
  runTool('render-golden', [], env);

  // Null the first time, when there is no committed run to take times from, to set aside or to
  // compare with.
  const committed = existsSync(committedRun) ? await readRun(committedRun) : null;
  const record = keepTimes(withoutRoot(await readRun(renewed)), committed);
  // The record is finished in the working folder, so the committed folder already has its final
  // label and paths when it appears.
  await writeJson(join(renewed, RUN_RECORD), { ...record, label: 'committed' });
  if (committed) {
    // The old run must be out of the way before the new one takes its place, since a rename onto a
    // folder with files in it fails. It stays in _before for the comparison.
    await rename(committedRun, before);
    // The new label tells the two sides apart in the report.
    await writeJson(join(before, RUN_RECORD), { ...committed, label: 'before' });
  }
  await rename(renewed, committedRun);
  console.log(`\n提交的金标已更新 → ${relative(root, committedRun)}`);
  if (!committed) return;
  const { report, htmlPath } = await compareRuns(before, committedRun, join(reportsFolder, 'renewal'));
  console.log(`\n${describeChanges(report).join('\n')}`);
  console.log(`\n看图 → ${htmlPath}\n请把上表写进这次改动的说明。`);
}
