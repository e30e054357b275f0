import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { skyMattingOnnxPath } from '../src/main/editor/sky-matting';
import { assessPrivateReshapeEval } from '../src/main/editor/reshape/quality-metrics';
import { loadGoldManifest } from './gold-manifest';
import { photosFolder } from './parity/files';
import { PHOTOS_MANIFEST } from './parity/select-l2-photos';
import { runStep } from './parity/run-step';
import { evalRoot } from './reshape-workspace';

interface Step {
  name: string;
  commands: string[][];
  /** Why it can't be run here. */
  lacks?: string | false;
  /** What is left to do once it has run. */
  then?: string;
}

const BESIDE =
  'A release also needs "npm test", "npm run pack", and its maker\'s settings in src/shared/product-settings.ts.';

export const usage = {
  text: `Usage: npm run release:check
Runs format, lint, types and unit tests, compares pictures with the committed ones, tries the face reshape, the sky model
and the Windows package in Wine, and names what can't be run on this machine.
${BESIDE}`,
};

/** In one go; what can't be run on this machine is told as not run. */
export async function run() {
  const portraits = assessPrivateReshapeEval(loadGoldManifest(), process.env);
  const preview = resolve(evalRoot(), 'preview');
  const hasPhotos = existsSync(join(photosFolder, PHOTOS_MANIFEST));
  const steps: Step[] = [
    { name: 'checks and unit tests', commands: [['smoke:d14']] },
    {
      name: 'release regression',
      commands: [['parity:release-regression', ...(hasPhotos ? ['--include-ml'] : [])]],
    },
    ...(hasPhotos
      ? []
      : [{ name: 'skin and sky on real photos', lacks: 'photos missing (npm run parity:l2)', commands: [] }]),
    { name: 'reshape on drawn people', commands: [['reshape:check']] },
    {
      name: 'reshape on private photos',
      lacks: portraits.status !== 'ready' && `${portraits.missingAssetKeys.length} photos missing`,
      commands: [
        ['reshape:detect', 'resources/mediapipe/models/face_landmarker.task', evalRoot(), preview],
        ['reshape:scorecard'],
      ],
      then: 'score it in eval/reshape-gold/SCORECARD.md',
    },
    {
      name: 'sky model',
      lacks: !existsSync(skyMattingOnnxPath()) && 'model missing',
      commands: [['sky:smoke']],
    },
    {
      name: 'Windows package in Wine',
      lacks: !existsSync('/usr/bin/wine') && 'Wine missing (apt-get install wine64 wine)',
      commands: [['pack', '--win', '--x64', '--dir'], ['wine:check']],
    },
  ];

  const start = performance.now();
  const lines = steps.map((step) => {
    const began = performance.now();
    const outcome = outcomeOf(step);
    if (outcome.startsWith('FAILED')) process.exitCode = 1;
    return `${step.name.padEnd(28)}${outcome}  ${seconds(began)}`;
  });
  if (portraits.status === 'failed') process.exitCode = 1;
  console.log(`\n=== Release check, ${seconds(start)} ===\n${lines.join('\n')}\n\n${BESIDE}`);
}

function outcomeOf({ commands, lacks, then }: Step): string {
  if (lacks) return `not run: ${lacks}`;
  try {
    for (const [name, ...args] of commands) runStep('npm', ['run', '--silent', name, '--', ...args]);
    return then ? `done: ${then}` : 'passed';
  } catch (error) {
    return `FAILED: ${(error as Error).message}`;
  }
}

const seconds = (start: number) => `${((performance.now() - start) / 1000).toFixed()} s`;
