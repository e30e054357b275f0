import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { drawScorecard } from './drawn-scorecard';
import * as scorecard from './private-scorecard-reshape';
import * as exportControlField from './reshape-align-poc/export-control-field';
import * as handleAblation from './reshape-align-poc/run-ablation';
import * as gridAblation from './reshape-align-poc/run-grid-ablation';
import * as kernelProbe from './reshape-align-poc/run-p1b-kernel-probe';
import * as pellux from './reshape-align-poc/run-pellux';
import * as transmitProbe from './reshape-align-poc/run-p1a-probe';
import * as sameField from './reshape-align-poc/run-same-field-ablation';
import { compareCases } from './reshape-cases';
import * as ladder from './reshape-e0-ladder';
import * as paramAblation from './reshape-param-ablation';
import { facesPath } from './reshape-workspace';

let root: string;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'pellux-reshape-'));
  vi.stubEnv('PELLUX_RESHAPE_EVAL_ROOT', ` ${root} `);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  await drawScorecard({ width: 240, height: 300 });
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(root, { recursive: true });
});

const readJson = async (...path: string[]) => JSON.parse(await readFile(join(root, ...path), 'utf8'));

test('the scorecard shows each portrait before and after, and says what it lacks', async () => {
  const lost = 'collar-01.jpg';
  await rm(join(root, lost));
  await writeFile(facesPath('earring-01.jpg'), JSON.stringify({ faces: [] }));
  vi.stubEnv('PELLUX_SCORECARD_KERNEL', ' mlsRigid ');
  await scorecard.run();

  const { rows, kernel, people } = await readJson('preview', 'run-summary.json');
  const row = (name: string) => rows.find((one: { name: string }) => one.name === name);
  expect([rows.length, kernel, people]).toEqual([9, 'mlsRigid', 'drawn']);
  expect(row(lost)).toEqual({ name: lost, ok: false, error: 'missing source' });
  expect(row('earring-01.jpg')).toMatchObject({ note: 'NO_FACE — after=before', geometry: null });
  expect(row('multi-face-01.jpg').note).toMatch(/^2 face\(s\), heavy mlsRigid jaw=\d+\.\d% contour=0\.\d\d$/);
  expect((await readJson('preview', 'kernel-metrics.json')).assets).toHaveLength(8);
  expect(await readFile(join(root, 'preview/compare.html'), 'utf8')).toContain(`${lost}: missing source`);
});

test('the ladder climbs, and its first step is the photo itself', async () => {
  await ladder.run();
  const { rows } = await readJson('preview/param-ablation-e0-d15s/summary.json');
  const steps = rows.filter(({ operator }: { operator: string }) => operator === 'smallFace');
  expect(steps.map(({ key }: { key: string }) => key.slice(-3))).toEqual(['000', '025', '050', '075', '100']);
  expect(steps[0]).toMatchObject({ jawPct: null, telemetry: null, reasons: [] });
  const shrinks = steps.slice(1).map(({ jawPct }: { jawPct: number }) => jawPct);
  expect(shrinks).toEqual([...shrinks].sort((a, b) => a - b));
  expect(shrinks[0]).toBeGreaterThan(1);
});

test('the ablations and probes measure, and decide on the reference picture alone', async () => {
  vi.stubEnv('PELLUX_ABLATION_STAMP', 'together');
  await paramAblation.run();
  expect((await readJson('preview/param-ablation-together/summary.json')).rows).toHaveLength(8);

  await pellux.run();
  const { cases } = await readJson('align-poc/A-pellux-metrics.json');
  expect(cases.A_both1.faceRoiMeanAbs).toBeGreaterThan(cases.A_jaw1.faceRoiMeanAbs);
  await transmitProbe.run();
  await kernelProbe.run();
  const { summary } = await readJson('align-poc/P1b-kernel/P1b-metrics.json');
  expect(summary.decisionHint).toContain('Similarity');

  vi.stubEnv('ALIGN_POC_IMAGES', ' complex-bg-01.jpg , ,');
  await gridAblation.run();
  const ablated = await readJson('align-poc/P05a-grid-ablation/P05a-metrics.json');
  expect([Object.keys(ablated.images), ablated.summary]).toEqual([['complex-bg-01.jpg'], {}]);

  vi.stubEnv('ALIGN_POC_IMAGES', 'nobody.jpg,complex-bg-01.jpg');
  await exportControlField.run();
  const { fields } = await readJson('align-poc/fields/index.json');
  expect(fields).toHaveLength(1);
  await sameField.run();
  const same = await readJson('align-poc/P05b-same-field/P05b-metrics.json');
  const { mlsSimilarity } = same.fields['complex-bg-01.jpg'].calibrated;
  expect(mlsSimilarity.jaw10.jawShrinkAchieved).toBeCloseTo(0.1, 3);
  await handleAblation.run();
  const { verdictPartial } = await readJson('align-poc/BC-tps-metrics.json');
  expect(verdictPartial.pointGapReading).toMatch(/^B_much_stronger_than_C/);
  await expect(kernelProbe.run()).rejects.toThrow('missing nobody.jpg');
  vi.stubEnv('ALIGN_POC_IMAGES', '../complex-bg-01.jpg');
  await expect(kernelProbe.run()).rejects.toThrow('../complex-bg-01.jpg');
});

test.each([
  [100, 200],
  [200, 320],
  [48, 112],
])('a product grid of %d is tried at %d too', (base, dense) => {
  expect(gridAblation.gridVariants(base).map(({ gridN }) => gridN)).toEqual([base, dense, 256]);
});

// If this fails, `npm run reshape:check` shows what has changed. Released calibrations keep their shapes.
test('faces get the shapes that they had when the reference cases were recorded', async () => {
  await drawScorecard({ width: 240, height: 300 });
  expect(await compareCases()).toBe(0);
});
