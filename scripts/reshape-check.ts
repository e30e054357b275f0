import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { drawScorecard } from './drawn-scorecard';
import * as exportControlField from './reshape-align-poc/export-control-field';
import * as runHandleAblation from './reshape-align-poc/run-ablation';
import * as runGridAblation from './reshape-align-poc/run-grid-ablation';
import * as runKernelProbe from './reshape-align-poc/run-p1b-kernel-probe';
import * as runPellux from './reshape-align-poc/run-pellux';
import * as runTransmitProbe from './reshape-align-poc/run-p1a-probe';
import * as runSameFieldAblation from './reshape-align-poc/run-same-field-ablation';
import * as scorecard from './private-scorecard-reshape';
import { compareCases, renewCases } from './reshape-cases';
import * as ladder from './reshape-e0-ladder';
import { findFaults } from './reshape-gates';
import * as paramAblation from './reshape-param-ablation';
import { loadPortrait, SCORECARD_ASSETS } from './reshape-workspace';

const TOOLS = [
  scorecard,
  ladder,
  paramAblation,
  runPellux,
  runHandleAblation,
  runGridAblation,
  exportControlField,
  runSameFieldAblation,
  runTransmitProbe,
  runKernelProbe,
];

export const usage = {
  text: `Usage: npm run reshape:check [-- --renew]
Tries the face reshape on drawn people and tells what has changed since the reference cases were recorded.
  --renew  records them anew, after a wanted change`,
  takes: (arg: string) => arg === '--renew',
};

/** Judges the reshape without anyone's photos. */
export async function run(...args: string[]) {
  const renew = args.includes('--renew');
  const root = resolve('.cache/reshape-check');
  await rm(root, { recursive: true, force: true });
  process.env.PELLUX_RESHAPE_EVAL_ROOT = root;
  await drawScorecard();
  for (const tool of TOOLS) await tool.run();

  console.log('\n=== All faces are drawn: what follows says nothing of private photos ===');
  if (renew) await renewCases();
  const visible = await compareCases();
  let faults = 0;
  for (const asset of SCORECARD_ASSETS) {
    const found = await findFaults(await loadPortrait(asset, 750, `missing ${asset}`));
    faults += found.length;
    console.log(`${asset.padEnd(32)} ${found.join(' ') || 'ok'}`);
  }
  console.log(`Pictures: ${root}/preview/compare.html`);
  if (visible + faults > 0) process.exitCode = 1;
}
