import { join } from 'node:path';
import { readManifest } from '../models/manifest.mjs';
import { assertNodeLoadsModules, assertPackagedSkyRuntime, assertReady, assertSelfContained } from './checks';
import { packageFiles } from './contents';
import { preparePortableNode } from './prepare-portable-node';
import { stage } from './stage';
import { packTargets, type Target } from './target';

const log = (text: string) => console.log(`[pack] ${text}`);

/** Makes the packages that the command line asks for: `[--win|--mac|--linux] [--x64|--arm64] [--dir]`. */
export async function run(...args: string[]) {
  for (const target of packTargets(args.join(' '))) await pack(target);
}

async function pack(target: Target) {
  const { platform, arch } = target;
  const files = await packageFiles(target);
  const lacking = await assertReady(files, target, readManifest());

  if (process.env.PELLUX_SKIP_PORTABLE_NODE !== '1') {
    const { version, binary } = await preparePortableNode(target);
    log(`portable Node ${version} -> ${binary}`);
  }
  const appRoot = join('dist', `${platform}-${arch}`);
  stage(files, target, appRoot);
  assertSelfContained(appRoot, target);
  assertNodeLoadsModules(appRoot, target);
  assertPackagedSkyRuntime(appRoot, platform, { requireModel: lacking.length === 0 });
  log(`${appRoot} is ready`);
  if (lacking.length > 0) log(`The package lacks: ${lacking.join(', ')}`);
}
