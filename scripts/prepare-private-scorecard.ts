import { existsSync } from 'node:fs';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { loadGoldManifest, readPhoto } from './gold-manifest';
import { writeJson } from './parity/files';
import { evalRoot } from './reshape-workspace';

const README = 'README.txt';
const INVENTORY = 'inventory.json';
/** Less is no photo. */
const MIN_BYTES = 1024;

/** Tells which private portraits are there, and makes a place for them. */
export async function run(...args: string[]) {
  const root = resolve(evalRoot());
  const { assets } = loadGoldManifest();
  if (!args.includes('--check-only')) {
    await mkdir(root, { recursive: true });
    const readme = join(root, README);
    if (!existsSync(readme))
      await writeFile(readme, readmeOf(root, assets.map(({ relativePath, assetKey }) => `  - ${relativePath}  (${assetKey})`))); // prettier-ignore
  }

  console.log(`Private SCORECARD root:\n${root}\n\nStatus:`);
  const present: object[] = [];
  const missing: typeof assets = [];
  for (const asset of assets) {
    const { assetKey, relativePath, tags } = asset;
    const photo = await readPhoto(join(root, relativePath));
    if (photo && photo.bytes >= MIN_BYTES) {
      present.push({ assetKey, relativePath, ...photo, tags });
      const digest = `${photo.sha256.slice(0, 12)}…`;
      console.log(`  OK     ${relativePath}  (${photo.bytes} bytes)  sha256=${digest}`);
    } else {
      missing.push(asset);
      const status = photo ? `TOO_SMALL(${photo.bytes}B)` : 'MISSING';
      console.log(`  ${status.padEnd(12)} ${relativePath}`);
    }
  }
  const inventory = join(root, INVENTORY);
  const writtenAt = new Date().toISOString();
  await writeJson(inventory, { writtenAt, root, present, missing: missing.map(({ assetKey }) => assetKey) });
  console.log(`\nWrote local inventory (not git):\n${inventory}\n`);

  if (missing.length === 0) {
    console.log(`ALL ${assets.length} assets present.
Next:
  1. Open each photo from the root in the development build.
  2. Apply a heavy reshape (slimFace, jaw and the like).
  3. Score 0, 1 or 2 into §3 of eval/reshape-gold/SCORECARD.md; frontal-white-wall-01 must score 2 on 双轮廓.
  4. Optional: REQUIRE_PRIVATE_RESHAPE_EVAL=1 PELLUX_RESHAPE_EVAL_ROOT="${root}" npm run smoke:d14`);
  } else {
    console.log(`MISSING ${missing.length}/${assets.length} files.
Copy your own JPEGs into:
${root}
Required names:
${missing.map(({ relativePath }) => `  - ${relativePath}`).join('\n')}
Tips:
  - Rename the shots to exactly these names; any event photos will do.
  - Best are a frontal face on a white wall, a collar close-up, long hair, several faces, a busy background.
  - Never put the photos inside the source tree.`);
  }
  const known = [README, INVENTORY, ...assets.map(({ relativePath }) => relativePath)];
  const entries = await readdir(root).catch(() => []);
  const extra = entries.filter((name) => !name.startsWith('.') && !known.includes(name));
  if (extra.length > 0) console.log(`Extra files (ignored): ${extra.join(', ')}`);
  process.exitCode = missing.length === 0 ? 0 : 2;
}

const readmeOf = (
  root: string,
  files: readonly string[],
) => `Private reshape gold set: keep this folder out of the source repository.

Put the JPEG photos into this folder under exactly the names below. Then run again:
  PELLUX_RESHAPE_EVAL_ROOT="${root}" npm run scorecard:private

Score them in the application with a heavy reshape (美型 heavy). Enter the scores by asset key only, without paths,
into the §3 table of eval/reshape-gold/SCORECARD.md.

Required files:
${files.join('\n')}
`;
