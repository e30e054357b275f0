/** `npm run parity:release-regression [-- OPTIONS]`: all that a release needs to know of its pictures. */
import { cp, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { describeChanges } from './changes';
import { compareRuns, tellReport } from './compare-golden';
import {
  committedRun,
  goldenRoot,
  inFolder,
  parityFolder,
  readArguments,
  reportsFolder,
  root,
} from './files';
import { parityEnvironment, runStep, runTool } from './run-step';
import { PRESETS } from './presets';
import { lacksMask, readRun, RUN_RECORD } from './run-record';

const USAGE = `Usage:
  npm run parity:release-regression [-- --skip-golden] [--include-ml]
                                    [--download-win-run <id>] [--compare-win <dir>]
                                    [--out-label <name>] [--repo owner/name]

Steps:
  1. env fingerprint (parity mode)
  2. regenerate L0 charts
  3. render Mac golden (parity mode; +P7/P8 if --include-ml)
  4. comparator selftest
  5. optional: download Windows CI golden + compare`;

/**
 * Options that take a value, as told to readArguments. The check for unknown arguments accepts
 * these names too, so one that is left among the others isn't refused.
 */
const VALUED = ['--download-win-run', '--compare-win', '--out-label', '--repo'];
const FLAGS = ['--skip-golden', '--include-ml', '--help', '-h'];

/**
 * For example darwin-arm64-parity. It is the same label that the renderer makes up for itself in
 * parity mode.
 */
const PLAIN_LABEL = `${process.platform}-${process.arch}-parity`;
const WINDOWS_ARTIFACT = 'pellux-parity-golden-win32-x64';

/**
 * The renderer writes the record after the last picture, so a first run that was broken off
 * doesn't count as a run.
 */
const holdsRun = (folder: string) => existsSync(join(folder, RUN_RECORD));

function findReferenceRun(label: string): string {
  // Tried in order: the label asked for, then the plain run, then the one with masks. A comparison
  // for --include-ml can thus fall back to the plain run if its own folder has no record.
  const folders = [label, PLAIN_LABEL, `${PLAIN_LABEL}-ml`].map((name) => join(goldenRoot, name));
  const found = folders.find(holdsRun);
  if (found) return found;
  throw new Error(`Mac golden missing under ${goldenRoot} (looked for ${folders.join(', ')})`);
}

/** The nearest folder that holds a run, at most five levels down. */
async function findRun(folder: string): Promise<string | null> {
  // Searches breadth first: level holds all folders of one depth, beginning with the given folder
  // itself at depth 0. A run at depth 1 is therefore found before one at depth 2, whatever their
  // names.
  let level = [folder];
  for (let depth = 0; depth <= 5; depth++) {
    const found = level.find(holdsRun);
    if (found) return found;
    const listed = level.map(async (parent) => {
      // A folder that can't be read counts as empty, so it doesn't end the search in its
      // neighbours. Symbolic links aren't directories to isDirectory and aren't followed.
      const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(parent, name));
    });
    level = (await Promise.all(listed)).flat();
  }
  return null;
}

async function downloadWindowsRun(id: string, artifact: string, repository?: string): Promise<string> {
  const destination = join(goldenRoot, '_ci-win32-x64');
  // Clears the last download first, or pictures that the new run lacks would remain among its own.
  // A download that fails leaves this folder empty.
  await rm(destination, { recursive: true, force: true });
  await mkdir(destination, { recursive: true });
  // The run may lie some levels down in the artifact. It is unpacked here, looked for, and only
  // then copied, so that its record ends up directly in the destination.
  const staging = await mkdtemp(join(tmpdir(), 'pellux-parity-win-'));
  try {
    // Without a name, it takes the repository that this checkout is from.
    const from = repository ? ['--repo', repository] : [];
    runStep('gh', ['run', 'download', id, ...from, '--name', artifact, '--dir', staging]);
    const found = await findRun(staging);
    if (!found)
      throw new Error(
        `Downloaded artifact "${artifact}" for run ${id} but found no ${RUN_RECORD} under ${staging}`,
      );
    await cp(found, destination, { recursive: true });
  } finally {
    // Runs after a failure too, so no downloaded pictures pile up in the temporary folder.
    await rm(staging, { recursive: true, force: true });
  }
  console.log(`Windows golden → ${destination}`);
  return destination;
}

async function compareWithCommitted(reportFolder: string) {
  // Takes the plain label even with --include-ml, because the committed run is rendered with the
  // default presets only.
  const compared = await compareRuns(committedRun, findReferenceRun(PLAIN_LABEL), reportFolder);
  const isRight = tellReport(compared);
  // The changes are told before the verdict is acted on, so they are also printed when the
  // comparison passes.
  console.log(`\n${describeChanges(compared.report).join('\n')}`);
  if (isRight) return;
  console.log('\n若是想要的变化：npm run parity:renew 更新提交的金标，并把上表写进这次改动的说明。');
  // Ends the whole regression here: the Windows comparison isn't reached while the pictures differ
  // from the committed ones.
  throw new Error('pictures differ from the committed golden run');
}

/** The presets with masks that a run hasn't tried, or not on a single photo. */
async function findNotRun(folder: string | null): Promise<string[]> {
  // No folder, or one without a record, counts as nothing rendered, and then every preset with
  // needsMl is reported.
  const renders = folder && holdsRun(folder) ? (await readRun(folder)).renders : [];
  // One good render is enough: if P8 fails on two photos and works with its mask on a third, it
  // counts as run.
  const hasWorked = (id: string) =>
    renders.some((render) => render.preset === id && render.error === undefined && !lacksMask(render));
  return PRESETS.flatMap(({ id, needsMl }) => (needsMl && !hasWorked(id) ? [id] : []));
}

async function regress(args: string[]) {
  const { last, others } = readArguments(args, VALUED);
  const includeMl = others.includes('--include-ml');
  // The same suffix goes on the label and on the artifact name, so a run with masks is compared
  // with a Windows run that has them too.
  const suffix = includeMl ? '-ml' : '';
  const label = PLAIN_LABEL + suffix;
  const artifact = WINDOWS_ARTIFACT + suffix;
  // The date is in UTC: at 07:00 on a clock eight hours ahead, it is still the day before.
  const today = new Date().toISOString().slice(0, 10);
  // An empty label falls back to the dated name as well, since || is used and not ??.
  const reportFolder = inFolder(reportsFolder, last('--out-label') || `release-${today}`);
  const env = parityEnvironment(label);

  console.log('=== Pellux Studio parity release regression (W4/A8) ===');
  console.log(`cwd: ${root}\nmac golden label: ${label}`);
  const fingerprint = join(parityFolder, 'fingerprint-release.json');
  runStep('node', ['scripts/env-fingerprint.mjs', '--out', fingerprint], env);
  // Skips only the charts and the renders. The self-test and the comparison with the committed run
  // go on with what an earlier run has left.
  if (others.includes('--skip-golden')) console.log('Skipping charts/golden (--skip-golden)');
  else {
    // Has to come before the renders, which stop if the manifest of the charts is missing.
    runTool('make-charts', [], env);
    // The self-check and the committed run need the charts, whatever else is rendered.
    runTool('render-golden', [], parityEnvironment(PLAIN_LABEL));
    if (includeMl) {
      console.log('NOTE: rendering P7/P8 on L2 only (--include-ml --photos-only)');
      // These renders go under the label ending in -ml, apart from the plain run just made, and
      // leave out the charts.
      runTool('render-golden', ['--include-ml', '--photos-only'], env);
    }
  }
  // Placed before the first comparison, so that a comparator that fails its own test isn't asked
  // for a verdict.
  runTool('selftest-comparator', [], env);
  await compareWithCommitted(reportFolder);

  const run = last('--download-win-run');
  const given = last('--compare-win');
  // A run to download takes precedence over a given folder. The folder is resolved from root, not
  // from where the command was called.
  const windows = run
    ? await downloadWindowsRun(run, artifact, last('--repo'))
    : given && resolve(root, given);
  if (windows) {
    runTool('compare-golden', [findReferenceRun(label), windows, '--out', reportFolder]);
    console.log(`\nCompare report: ${reportFolder}`);
  } else {
    console.log(`
Mac half complete. To finish the cross-platform gate:
  1. Run the Windows packaging workflow. Its golden artifact is "${WINDOWS_ARTIFACT}",
     or "${WINDOWS_ARTIFACT}-ml" with its input "with_l2_ml".
  2. Run this command again with --skip-golden and --download-win-run <id>,
     or with --compare-win <path of the Windows "win32-x64-parity" golden folder>.`);
  }
  // Without --include-ml nothing is looked up, so P7 and P8 are both listed, even if an earlier
  // run has rendered them.
  const notRun = await findNotRun(includeMl ? join(goldenRoot, label) : null);
  if (notRun.length > 0)
    console.log(`\nNot run: ${notRun.join(', ')} (they need --include-ml, photos and their models)`);
  console.log('\n✅ parity:release-regression finished');
}

export async function run(...args: string[]) {
  const { others } = readArguments(args, VALUED);
  // Comes before the check for unknown arguments, so --help answers even beside a misspelt option.
  if (others.includes('--help') || others.includes('-h')) return console.log(USAGE);
  const unknown = others.find((argument) => ![...FLAGS, ...VALUED].includes(argument));
  if (unknown !== undefined) throw new Error(`Unknown arg: ${unknown}\n${USAGE}`);
  // Marks failures of the steps only. Mistakes in the arguments are thrown above and keep their
  // plain message.
  await regress(args).catch((error: Error) => {
    throw new Error(`\n❌ ${error.message}`);
  });
}
