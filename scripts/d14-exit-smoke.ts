import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { defaultReshapeGoldDir } from '../src/main/editor/reshape/quality-metrics';
import { loadGoldManifest, readPhoto } from './gold-manifest';
import { root as applicationFolder } from './parity/files';
import { setting } from './reshape-workspace';

const CHECKS = ['npm run check', 'npx vitest run'];

/** Whether the face reshape may be released: what programs can check, and what is left to people. */
export async function run() {
  console.log('[d14-exit-smoke] pellux-studio D14 exit gates');
  for (const command of CHECKS) {
    console.log(`\n$ ${command}`);
    const { status } = spawnSync(command, { cwd: applicationFolder, stdio: 'inherit', shell: true });
    if (status === 0) continue;
    console.error(`\n[d14-exit-smoke] FAIL: ${command} exited ${status}`);
    process.exitCode = status ?? 1;
    return;
  }

  console.log('\n=== Private reshape eval root ===');
  const isReady = await checkPrivateRoot();
  if (isReady === null) {
    console.error('Root does not exist.');
    process.exitCode = 1;
    return;
  }
  const scorecard = await readFile(join(defaultReshapeGoldDir(), 'SCORECARD.md'), 'utf8');
  console.log(`
=== Manual blockers (cannot auto-pass D14 full exit) ===
${manualBlockers(scorecard)}
Record results in: eval/reshape-gold/SCORECARD.md
`);
  console.log(
    isReady
      ? '[d14-exit-smoke] AUTO GATES GREEN; private files present — fill SCORECARD §3.'
      : '[d14-exit-smoke] AUTO GATES GREEN; private/packaged still block full exit.',
  );
}

/** The list as it stands in the scorecard: nothing is done but what somebody has marked. */
export const manualBlockers = (scorecard: string): string =>
  scorecard
    .split('\n')
    .filter((line) => /^ *- \[( |x|~\/)\] /.test(line))
    .join('\n');

/** Null for a root that isn't there. */
export async function checkPrivateRoot(): Promise<boolean | null> {
  const { assets } = loadGoldManifest();
  const given = setting('PELLUX_RESHAPE_EVAL_ROOT');
  if (!given) {
    const layout = assets.map(({ relativePath, assetKey }) => `  <ROOT>/${relativePath}  # ${assetKey}`);
    console.log(`PELLUX_RESHAPE_EVAL_ROOT: (unset) → PRIVATE_EVAL_NOT_RUN
Expected layout (files named as manifest relativePath):
${layout.join('\n')}

Then:
  REQUIRE_PRIVATE_RESHAPE_EVAL=1 PELLUX_RESHAPE_EVAL_ROOT=<ROOT> npm run smoke:d14`);
    return false;
  }
  const root = resolve(given);
  console.log(`PELLUX_RESHAPE_EVAL_ROOT: ${root}`);
  if (!existsSync(root)) return null;
  let [missing, shaMismatch] = [0, 0];
  for (const { relativePath, sha256 } of assets) {
    const photo = await readPhoto(join(root, relativePath));
    const isPlaceholder = /^(.)\1*$/i.test(sha256);
    if (!photo) {
      missing++;
      console.log(`  MISSING  ${relativePath}`);
    } else if (!isPlaceholder && photo.sha256 !== sha256.toLowerCase()) {
      shaMismatch++;
      console.log(`  SHA_MISMATCH  ${relativePath}`);
    } else console.log(`  OK  ${relativePath}${isPlaceholder ? ' (sha placeholder in manifest)' : ''}`);
  }
  const isReady = missing + shaMismatch === 0;
  console.log(
    isReady
      ? 'Private root: READY (scores: see SCORECARD.md)'
      : `Private root: NOT READY (missing=${missing}, shaMismatch=${shaMismatch})`,
  );
  return isReady;
}
