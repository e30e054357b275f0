/** The model files that ship with the application, and whether they are here. Uses Node alone. */
import { createHash } from 'node:crypto';
import { createReadStream, readFileSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const project = dirname(dirname(dirname(fileURLToPath(import.meta.url))));

/** `root` is another project's folder in tests. */
export function readManifest(root = project) {
  const { models } = JSON.parse(readFileSync(join(root, 'resources/ci-models.manifest.json'), 'utf8'));
  return models.map((model) => ({ ...model, file: join(root, model.path) }));
}

export async function sha256File(file) {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}

export async function verifySha(file, expected, id) {
  const got = await sha256File(file);
  if (got !== expected) throw new Error(`${id}: sha256 mismatch\n  expected ${expected}\n  got      ${got}`);
}

/** Null when the file is as the manifest tells, otherwise what is wrong with it. */
export async function faultOf({ file, sha256, id }) {
  try {
    await verifySha(file, sha256, id);
    return null;
  } catch (error) {
    return error.code === 'ENOENT' ? 'missing' : error.message;
  }
}
