/** Makes the private archive of the model files that come from it, once for each change of them. Uses Node alone. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { faultOf, readManifest, root } from './models/manifest.mjs';

const archive = 'dist-models/pellux-desktop-models.tgz';

async function run() {
  const models = readManifest().filter(({ source }) => source?.kind === 'archive');
  if (models.length === 0) throw new Error('No archive models in manifest');
  const missing = [];
  for (const model of models) {
    const fault = await faultOf({ ...model, id: model.path });
    if (fault === 'missing') missing.push(model.path);
    else if (fault) throw new Error(fault.replace(/^.*/, `SHA mismatch for ${model.path}`));
  }
  if (missing.length > 0) {
    throw new Error(
      ['Missing local model files (cannot pack):', ...missing.map((path) => `  - ${path}`)].join('\n'),
    );
  }

  const file = join(root, archive);
  mkdirSync(join(root, 'dist-models'), { recursive: true });
  const members = models.map(({ source }) => source.archivePath);
  const { status } = spawnSync('tar', ['-czf', file, '-C', join(root, 'resources'), ...members], {
    stdio: 'inherit',
  });
  if (status !== 0) {
    rmSync(file, { force: true });
    process.exitCode = status ?? 1;
    return;
  }
  const size = (statSync(file).size / 2 ** 20).toFixed(1);
  console.log(`Packed ${models.length} files → ${archive} (${size} MB)`);
  console.log("Upload it, and set PELLUX_MODELS_ARCHIVE_URL among the pipeline's secrets.");
}

run().catch((error) => {
  console.error(error.message);
  process.exitCode = 1;
});
