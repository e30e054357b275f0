import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { compareRuns, guardRails, readRun, verdictFor, type Metrics } from './compare-golden';
import { shortHash, writeJson } from './files';
import { RUN_RECORD, type DoneRender, type RenderRecord, type RunRecord } from './run-record';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'compare-golden-'));
});
afterAll(() => rm(folder, { recursive: true }));

type Made = Partial<Omit<DoneRender, 'error'>> & {
  grey: number;
  width?: number;
  error?: string;
  isGone?: boolean;
};

/** Flat pictures, by the names of their files. */
async function makeRun(label: string, renders: Record<string, Made>, about: Partial<RunRecord> = {}) {
  const run = join(folder, label);
  await mkdir(run);
  const records: RenderRecord[] = [];
  for (const [name, { grey, width = 4, isGone, error, ...given }] of Object.entries(renders)) {
    const [preset, chart] = name.split('__');
    const pixels = Buffer.alloc(3 * width * 4, grey);
    const raw = { width, height: 4, channels: 3 } as const;
    const file = `${name}.png`;
    if (!isGone) await sharp(pixels, { raw }).png().toFile(join(run, file));
    records.push({
      ...{ preset, chart, file, tier: 'A', presetTier: 'A', chartTier: 'A', ms: 1, renderedAt: '', error },
      ...{ width, height: 4, pixelHash: shortHash(pixels), sourceKind: 'chart-decoded', sourceHash: chart },
      ...{ warnings: [], ...given },
    });
  }
  const record = { label, platform: 'linux', arch: 'x64', parityMode: true, presets: [], ...about };
  await writeJson(join(run, RUN_RECORD), { ...record, renders: records });
  return run;
}

test('each pair of renders gets the verdict that its tier and its pictures deserve', async () => {
  const lost = { warnings: ['美颜未生效：遮罩不可用'] };
  const pairs: Record<string, [a: Made, b: Made | null, verdict: string, reason: string]> = {
    'P0-identity__one': [{ grey: 9 }, { grey: 9 }, 'PASS', '像素哈希一致'],
    P1__one: [{ grey: 90 }, { grey: 91 }, 'PASS', '最大差 1/255，在 ±1 容差内'],
    P2__one: [{ grey: 90 }, { grey: 92 }, 'FAIL', '最大差 2/255 超出 ±1'],
    P3__one: [{ grey: 9 }, { grey: 9 }, 'VACUOUS', '与恒等档逐字节相同'],
    P4__one: [{ grey: 90, tier: 'B' }, { grey: 92, tier: 'B' }, 'PASS', 'ΔE00 均值 0.'],
    P5__one: [{ grey: 90, tier: 'C' }, { grey: 190, tier: 'C' }, 'REVIEW-FAIL', 'ML 档需人工评审'],
    P6__one: [{ grey: 9 }, null, 'ERROR', 'now 缺少该渲染结果'],
    P7__two: [{ grey: 9, ...lost }, { grey: 9, ...lost }, 'VACUOUS', '渲染器提示：美颜未生效'],
    P8__one: [{ grey: 9 }, { grey: 90, error: 'broken' }, 'ERROR', '渲染失败：A=ok / B=broken'],
    P9__one: [{ grey: 9 }, { grey: 90, isGone: true }, 'ERROR', 'PNG 文件缺失'],
    PA__one: [{ grey: 9 }, { grey: 90, width: 5 }, 'ERROR', '尺寸不同'],
    'PB__<b>': [{ grey: 9, sourceHash: '1' }, { grey: 9, sourceHash: '2' }, 'PASS', '像素哈希一致'],
    'PC__<b>': [{ grey: 9, sourceHash: '1' }, { grey: 9, sourceHash: '2' }, 'PASS', '像素哈希一致'],
  };
  const names = Object.keys(pairs);
  const side = (index: 0 | 1) =>
    Object.fromEntries(names.flatMap((name) => (pairs[name][index] ? [[name, pairs[name][index]]] : [])));
  const [then, now] = [await makeRun('then', side(0)), await makeRun('now', side(1))];
  const { report, htmlPath } = await compareRuns(then, now, join(folder, 'report'));

  expect(report.entries.map(({ verdict }) => verdict)).toEqual(names.map((name) => pairs[name][2]));
  for (const [index, name] of names.entries()) expect(report.entries[index].reason).toContain(pairs[name][3]);
  expect(report.summary).toEqual({
    ...{ total: 13, pass: 5, fail: 1, review: 1, vacuous: 2, error: 4, identical: 5 },
  });
  // One warning for the chart, not for each of its renders.
  expect(report.warnings.filter((text) => text.startsWith('<b>：两端输入解码后像素不同'))).toHaveLength(1);
  const page = await readFile(htmlPath, 'utf8');
  expect(page).toContain('href="diff/P2__one.diff.png"');
  expect(page).toContain('&lt;b&gt;：两端输入解码后像素不同');
  expect(page).not.toContain('<b>：');
});

test('names from a record lead to no other folder', async () => {
  const plain = await makeRun('plain', { P1__a: { grey: 1 } });
  const labelled = await makeRun('labelled', {}, { label: '../out' });
  await expect(compareRuns(plain, labelled, folder)).rejects.toThrow('不能用作文件名');
  const [record, away] = [await readRun(plain), await makeRun('away', {})];
  record.renders[0].file = '../plain/P1__a.png';
  for (const run of [plain, away]) await writeJson(join(run, RUN_RECORD), record);
  await expect(compareRuns(plain, away, folder)).rejects.toThrow('不能用作文件名');
});

test.each<[tier: 'A' | 'B' | 'C', mean: number, p99: number, verdict: string]>([
  ['B', 1, 2, 'PASS'],
  ['B', 1, 2.001, 'FAIL'],
  ['B', 1.001, 1, 'FAIL'],
  ['C', 2, 9, 'REVIEW'],
])('tier %s, seen difference %d / %d: %s', (tier, mean, p99, verdict) => {
  const metrics: Metrics = {
    comparable: true,
    identical: false,
    maxAbsDiff: 9,
    deltaE: { mean, p99, max: 9 },
  };
  expect(verdictFor(tier, metrics).verdict).toBe(verdict);
});

test('what makes a comparison mean less is said before', () => {
  const run = (label: string, about: Partial<RunRecord>) =>
    ({
      label,
      platform: 'linux',
      arch: 'x64',
      parityMode: true,
      renders: [],
      ...about,
    }) as unknown as RunRecord;
  const told = (a: Partial<RunRecord>, b: Partial<RunRecord>) =>
    guardRails(run('a', a), run('b', b)).map((text) => text.slice(0, 8));
  expect(told({}, {})).toEqual(['提示：两轮来自同']);
  expect(told({}, { parityMode: false })).toEqual(['这是同机确定性探']);
  expect(told({}, { platform: 'win32' })).toEqual([]);
  expect(told({}, { platform: 'win32', parityMode: false })).toEqual(['严重：跨平台对比']);
  const sky = { renders: [{ preset: 'P8-sky' }] as RenderRecord[], skyWorkerParityAware: false };
  expect(told(sky, { platform: 'win32' })).toEqual([]);
  expect(told(sky, { ...sky, skyWorkerParityAware: null, platform: 'win32' })).toEqual(['a：换天空 wo']);
});
