import { mkdtemp, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { checkPrivateRoot, manualBlockers } from './d14-exit-smoke';
import { loadGoldManifest } from './gold-manifest';
import { run } from './prepare-private-scorecard';

const { assets } = loadGoldManifest();
const [first, ...others] = assets.map(({ relativePath }) => relativePath);

let root: string;
let printed: string[];
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'pellux-private-'));
  vi.stubEnv('PELLUX_RESHAPE_EVAL_ROOT', root);
  printed = [];
  vi.spyOn(console, 'log').mockImplementation((text: string) => void printed.push(text));
});
afterEach(async () => {
  process.exitCode = undefined;
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(root, { recursive: true });
});

const readText = (name: string) => readFile(join(root, name), 'utf8');

test('the preparation tells what is there, too small or missing, and keeps its read-me as it is', async () => {
  await run();
  expect([process.exitCode, printed.join('\n')]).toEqual([2, expect.stringContaining('MISSING 9/9 files')]);
  await writeFile(join(root, 'README.txt'), 'mine');
  for (const name of [first, ...others, 'other.jpg', '.hidden']) await writeFile(join(root, name), '');
  for (const name of others) await truncate(join(root, name), 1024);
  await truncate(join(root, first), 1023);

  printed = [];
  await run();
  expect(process.exitCode).toBe(2);
  expect(printed).toContain(`  TOO_SMALL(1023B) ${first}`);
  expect(printed.at(-1)).toBe('Extra files (ignored): other.jpg');
  expect(JSON.parse(await readText('inventory.json'))).toMatchObject({ missing: [assets[0].assetKey] });

  await truncate(join(root, first), 1024);
  await run();
  expect([process.exitCode, await readText('README.txt')]).toEqual([0, 'mine']);
});

test('the gate is ready only when each photo is there', async () => {
  expect(await checkPrivateRoot()).toBe(false);
  for (const name of [first, ...others]) await writeFile(join(root, name), 'any');
  expect(await checkPrivateRoot()).toBe(true);
  expect(printed).toContain(`  OK  ${first} (sha placeholder in manifest)`);
  vi.stubEnv('PELLUX_RESHAPE_EVAL_ROOT', join(root, 'nowhere'));
  expect(await checkPrivateRoot()).toBeNull();
  vi.stubEnv('PELLUX_RESHAPE_EVAL_ROOT', ' ');
  expect(await checkPrivateRoot()).toBe(false);
  expect(printed.at(-1)).toContain('(unset) → PRIVATE_EVAL_NOT_RUN');
});

test('the gate shows the marks that the scorecard has', () => {
  const list = '- [x] one\n  - [~/] two\n- [ ] three';
  expect(manualBlockers(`# Title\n\n${list}\n\n| a | [ ] |`)).toBe(list);
});
