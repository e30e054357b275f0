import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '#shared/error-message';
import {
  defaultReshapeGoldDir,
  loadJsonFile,
  validateReshapeGoldManifest,
  type ReshapeGoldManifest,
} from '../src/main/editor/reshape/quality-metrics';

/** Its paths are safe to join to a folder. */
export function loadGoldManifest(): ReshapeGoldManifest {
  const manifest = loadJsonFile<ReshapeGoldManifest>(join(defaultReshapeGoldDir(), 'manifest.json'));
  const { issues } = validateReshapeGoldManifest(manifest);
  if (issues.length > 0)
    throw new Error(issues.map(({ code, assetKey }) => `manifest.json: ${code} ${assetKey}`).join('\n'));
  return manifest;
}

/** Null for a file that isn't there. */
export async function readPhoto(path: string): Promise<{ bytes: number; sha256: string } | null> {
  try {
    const content = await readFile(path);
    return { bytes: content.length, sha256: createHash('sha256').update(content).digest('hex') };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}
