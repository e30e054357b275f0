/** The model files that ship with the application, and whether they are here. Uses Node alone. */
import { createHash } from 'node:crypto';
import { createReadStream, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(dirname(fileURLToPath(import.meta.url))));

export function readManifest() {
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

/** Whether a tool suffers: one that isn't required may be missing, but is used where it is there. */
export const isAmiss = ({ required }, fault) => Boolean(fault) && (required || fault !== 'missing');

/** Gives a finished file its place, if it is the right one. */
export async function putInPlace(finished, { file, sha256, id }) {
  try {
    await verifySha(finished, sha256, id);
    mkdirSync(dirname(file), { recursive: true });
    renameSync(finished, file);
  } finally {
    rmSync(finished, { force: true });
  }
}
