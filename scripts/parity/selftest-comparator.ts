/** `npm run parity:selftest`: whether the comparator finds known differences, and no others. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { decodeRgb, type ParityReport, type Verdict } from './compare-golden';
import { goldenRoot, inFolder, reportsFolder, root, shortHash, writeJson } from './files';
import { readRun, RUN_RECORD } from './run-record';

interface Case {
  /** Added to the red of the upper third, so that no mean over the picture hides it. */
  value: number;
  expected: Verdict;
  why: string;
}

export const CASES: Record<string, Case> = {
  'P1-tone__grayramp21.png': {
    value: 1,
    expected: 'PASS',
    why: 'Tier A 的 ±1/255 容差内，属可接受的舍入差',
  },
  'P2-color__patches24.png': {
    value: 5,
    expected: 'FAIL',
    why: 'Tier A 超出容差，必须报为代码级差异',
  },
  'P0-identity__patches24_p3.png': {
    value: 3,
    expected: 'PASS',
    why: 'ICC 图按 Tier B 的 ΔE00 判定，不按字节',
  },
};

const LABEL = '_selftest-synthetic';

/** The first run that holds the cases: one of photographs alone can't serve. */
async function findSource(): Promise<string> {
  const names = existsSync(goldenRoot) ? await readdir(goldenRoot) : [];
  const holds = (name: string) =>
    [RUN_RECORD, ...Object.keys(CASES)].every((file) => existsSync(join(goldenRoot, name, file)));
  const source = names.find((name) => !name.startsWith('_') && holds(name));
  if (source === undefined) throw new Error('没有可用的金标目录，请先运行：npm run parity:golden');
  return source;
}

async function writePerturbedCopy(from: string, to: string) {
  await rm(to, { recursive: true, force: true });
  await mkdir(to, { recursive: true });
  const run = await readRun(from);
  for (const render of run.renders) {
    const path = inFolder(from, render.file);
    if (render.error !== undefined || !existsSync(path)) continue;
    const { data, width, height } = await decodeRgb(path);
    const value = CASES[render.file]?.value ?? 0;
    for (let i = 0; i < 3 * width * Math.floor(height / 3); i += 3) data[i] = Math.min(255, data[i] + value);
    await sharp(data, { raw: { width, height, channels: 3 } })
      .png({ compressionLevel: 6 })
      .toFile(inFolder(to, render.file));
    render.pixelHash = shortHash(data);
  }
  await writeJson(join(to, RUN_RECORD), { ...run, label: LABEL });
  return run.label;
}

export async function run() {
  const name = await findSource();
  console.log(`基准金标：${name}`);
  const source = join(goldenRoot, name);
  const copy = join(goldenRoot, LABEL);
  const reports = join(reportsFolder, '_selftest');
  // What an earlier run has left must not pass for the comparator's answer.
  await rm(reports, { recursive: true, force: true });
  const label = await writePerturbedCopy(source, copy);

  const comparator = ['scripts/run-source.mjs', 'scripts/parity/compare-golden.ts'];
  spawnSync(process.execPath, [...comparator, source, copy, '--out', reports], {
    cwd: root,
    stdio: 'ignore',
  });
  const path = inFolder(reports, `parity-${label}-vs-${LABEL}.json`);
  if (!existsSync(path)) throw new Error(`比对器未生成报告：${path}`);
  const { entries } = JSON.parse(await readFile(path, 'utf8')) as ParityReport;

  const failures: string[] = [];
  for (const [file, { value, expected, why }] of Object.entries(CASES)) {
    const entry = entries.find((candidate) => candidate.file === file);
    if (!entry) {
      failures.push(`${file}：报告里没有这一项`);
      continue;
    }
    const { verdict, reason } = entry;
    const isRight = verdict === expected;
    console.log(
      `  ${isRight ? '✓' : '✗'} ${file.padEnd(38)} +${value} → ${verdict.padEnd(6)} (期望 ${expected})  ${why}`,
    );
    if (!isRight) failures.push(`${file}：期望 ${expected}，实际 ${verdict}（${reason}）`);
  }
  const others = entries.filter(({ file }) => !(file in CASES));
  const invented = others.filter(({ metrics }) => !(metrics?.comparable && metrics.identical));
  if (invented.length > 0)
    failures.push(
      `未扰动的 ${invented.length} 项被判为有差异：${invented.map(({ file }) => file).join(', ')}`,
    );
  else console.log(`  ✓ 未扰动的 ${others.length} 项全部判为完全一致`);

  await rm(copy, { recursive: true, force: true });
  await rm(reports, { recursive: true, force: true });
  if (failures.length > 0)
    throw new Error(`\n比对器自检失败：\n${failures.map((failure) => `  - ${failure}`).join('\n')}`);
  console.log('\n比对器自检通过：容差、ΔE00 分级与「无差异」判定均按预期工作。');
}
