import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Target } from '../target';

const REDISTRIBUTABLE = 'build/runtime/vc_redist.x64.exe';
const RUNTIME = 'node_modules/onnxruntime-node/bin';

export interface ExtraFiles {
  from: string;
  /** Within the installation. */
  to: string;
  files: string[];
}

/**
 * Windows always looks for libraries in the folder of the running program, but often not beside the module that needs
 * them.
 */
export function winOrtDllExtraFiles({ platform, arch }: Target, root = '.'): ExtraFiles[] {
  if (platform !== 'win32' || !existsSync(join(root, RUNTIME))) return [];
  const [build] = readdirSync(join(root, RUNTIME));
  const from = join(root, RUNTIME, build, platform, arch);
  if (!existsSync(from)) return [];
  return [{ from, to: 'resources/node', files: readdirSync(from).filter((name) => name.endsWith('.dll')) }];
}

/** The installer runs it, and so does the application when the AI runtime fails to load. */
export function winVcRedistExtraFiles({ platform }: Target, root = '.'): ExtraFiles[] {
  if (platform !== 'win32') return [];
  if (existsSync(join(root, REDISTRIBUTABLE)))
    return [{ from: join(root, 'build/runtime'), to: '.', files: ['vc_redist.x64.exe'] }];
  if (process.env.PELLUX_REQUIRE_VC_REDIST === '1')
    throw new Error(`Missing ${REDISTRIBUTABLE} — run node scripts/ensure-vc-redist`);
  console.warn(
    "[pack] without Microsoft's C++ runtime, which the AI tools need: node scripts/ensure-vc-redist fetches it",
  );
  return [];
}
