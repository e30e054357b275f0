/** `npm run parity:compare -- DIR_A DIR_B [--out DIR]`: judges the renders of two runs. */
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import sharp from 'sharp';
import type { Tier } from './charts';
import { compareRgbBuffers, diffHeatmap } from './color-metrics';
import { folderOption, inFolder, readArguments, reportsFolder, writeJson } from './files';
import { buildHtml } from './report-page';
import { lacksMask, readRun, type DoneRender, type RenderRecord, type RunRecord } from './run-record';

export { buildHtml, TIER_RULES } from './report-page';
export { readRun } from './run-record';

/**
 * REVIEW-FAIL is summed up under review, so it doesn't make the command fail as FAIL and ERROR do.
 * VACUOUS marks a pair whose agreement proves nothing.
 */
export type Verdict = 'PASS' | 'FAIL' | 'REVIEW' | 'REVIEW-FAIL' | 'VACUOUS' | 'ERROR';

type Compared = Extract<ReturnType<typeof compareRgbBuffers>, { comparable: true }>;
/** What is known without looking at the pixels is told without them. */
export type Metrics =
  | Extract<ReturnType<typeof compareRgbBuffers>, { comparable: false }>
  | (Pick<Compared, 'comparable' | 'identical' | 'maxAbsDiff'> &
      Partial<Omit<Compared, 'deltaE'>> & { deltaE?: Pick<Compared['deltaE'], 'mean' | 'p99' | 'max'> });

export interface ReportEntry extends Pick<
  RenderRecord,
  'preset' | 'chart' | 'tier' | 'file' | 'presetTier' | 'chartTier'
> {
  msA: number;
  msB?: number;
  verdict: Verdict;
  reason: string;
  metrics?: Metrics;
  /**
   * Left out where the verdict is an ERROR found before both pictures were known to exist; diff
   * stays null unless a heatmap was written.
   */
  images?: { a: string; b: string; diff: string | null };
}

export interface ParityReport {
  generatedAt: string;
  a: ReportSide;
  b: ReportSide;
  warnings: string[];
  /**
   * The counts from pass to error add up to total, as each entry falls under one of them.
   * identical cuts across: an entry with equal pixels is counted there and again under pass or
   * vacuous.
   */
  summary: Record<'total' | 'pass' | 'fail' | 'review' | 'vacuous' | 'error' | 'identical', number>;
  presetLegend: RunRecord['presets'];
  entries: ReportEntry[];
}

interface ReportSide extends Pick<RunRecord, 'label' | 'platform' | 'arch' | 'parityMode'> {
  vips?: string;
}

/**
 * maxAbsDiff is in steps of 0 to 255 and judges tier A; the others are ΔE00 values, of which
 * reviewMean belongs to tier C. A value equal to its limit still holds.
 */
const LIMITS = { maxAbsDiff: 1, mean: 1, p99: 2, reviewMean: 2 };

/**
 * Asks in order: can the pixels be compared, are they equal, and then what the tier demands. Tier
 * A goes by the single worst difference, so one at 2 fails it however small the mean is.
 */
export function verdictFor(tier: Tier, metrics: Metrics): { verdict: Verdict; reason: string } {
  if (!metrics.comparable) return { verdict: 'ERROR', reason: metrics.reason };
  const { identical, maxAbsDiff, deltaE } = metrics;
  if (identical || !deltaE) return { verdict: 'PASS', reason: '逐像素完全一致' };
  if (tier === 'A') {
    return maxAbsDiff <= LIMITS.maxAbsDiff
      ? { verdict: 'PASS', reason: `最大差 ${maxAbsDiff}/255，在 ±1 容差内` }
      : { verdict: 'FAIL', reason: `最大差 ${maxAbsDiff}/255 超出 ±1 —— 视为代码级 bug` };
  }
  // Rounded for the text alone; the limits are held against the full values. A mean of 1.0004
  // therefore reads 1.000 and still fails.
  const [mean, p99] = [deltaE.mean.toFixed(3), deltaE.p99.toFixed(3)];
  if (tier === 'C') {
    // Unequal pixels don't pass in this tier, however close they are: a mean of 1.5 gives REVIEW,
    // one of 2.1 REVIEW-FAIL.
    const verdict = deltaE.mean <= LIMITS.reviewMean ? 'REVIEW' : 'REVIEW-FAIL';
    return { verdict, reason: `ΔE00 均值 ${mean}，ML 档需人工评审` };
  }
  return deltaE.mean <= LIMITS.mean && deltaE.p99 <= LIMITS.p99
    ? { verdict: 'PASS', reason: `ΔE00 均值 ${mean} / P99 ${p99}` }
    : {
        verdict: 'FAIL',
        reason: `ΔE00 均值 ${mean}（限 ${LIMITS.mean}）/ P99 ${p99}（限 ${LIMITS.p99}）`,
      };
}

/** What would make the figures look sure and mean nothing. */
export function guardRails(a: RunRecord, b: RunRecord): string[] {
  const warnings: string[] = [];
  const isSamePlatform = a.platform === b.platform && a.arch === b.arch;
  const isSameMode = a.parityMode === b.parityMode;
  const place = `${a.platform}-${a.arch}`;
  // The first matching case wins, so at most one of these three warnings is given. Different
  // machines in the same mode get none.
  if (isSamePlatform && !isSameMode)
    warnings.push(
      `这是同机确定性探针（${place}，对齐模式 ${a.parityMode} vs ${b.parityMode}）：衡量线程数与执行器对输出的影响，不是跨平台对齐。Tier A 若全部一致，即证明分块并行与串行逐字节等价。`,
    );
  else if (!isSameMode)
    warnings.push(
      `严重：跨平台对比但两轮的对齐模式不同（${a.label}=${a.parityMode}，${b.label}=${b.parityMode}）。差异里混入了执行器与线程数的平台原生差，无法判定是否为代码 bug —— 请让两端使用相同的对齐模式后重跑。`,
    );
  else if (isSamePlatform)
    warnings.push(
      `提示：两轮来自同一平台同一架构且模式相同（${place}），这是可复现性自比对，不是跨平台对齐。`,
    );

  const runs = [a, b];
  // Matters only when both runs rendered P8, since otherwise no P8 pair is compared. The flag must
  // be exactly false: a record without it raises no warning.
  if (runs.every(({ renders }) => renders.some(({ preset }) => preset.startsWith('P8')))) {
    for (const { label, parityMode, skyWorkerParityAware } of runs)
      if (parityMode && skyWorkerParityAware === false)
        warnings.push(
          `${label}：换天空 worker 是早于 parity mode 的构建产物，该轮 P8 未被固定为 CPU 执行器 —— P8 的差异不可判定，请重新 npm run build 后重跑该档。`,
        );
  }

  const [vipsA, vipsB] = runs.map(({ sharpVersions }) => sharpVersions?.vips);
  if (vipsA && vipsB && vipsA !== vipsB)
    warnings.push(
      `libvips 版本不同（${vipsA} vs ${vipsB}）—— 解码链差异属预期，Tier B 用 ΔE00 判定；但 Tier A 若也出现差异，需先排除解码差再判定调色 bug。`,
    );
  return warnings;
}

export async function decodeRgb(path: string) {
  const { data, info } = await sharp(path).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}

const isDone = (render: RenderRecord): render is DoneRender => render.error === undefined;

/**
 * Null where the hashes agree or one wasn't recorded. The warning goes beside the verdict and
 * doesn't change it.
 */
function sourceWarning(a: DoneRender, b: DoneRender): string | null {
  if (!a.sourceHash || !b.sourceHash || a.sourceHash === b.sourceHash) return null;
  const hashes = `${a.sourceHash} vs ${b.sourceHash}`;
  return a.sourceKind === 'photo-file'
    ? `${a.chart}：两端的照片文件不是同一份（${hashes}），对比无效 —— 请把同一个文件复制到两端后重跑。`
    : `${a.chart}：两端输入解码后像素不同（${hashes}），该图的差异至少部分来自解码链而非调色。`;
}

/** Of what the identity preset made of each chart. */
const identityHashes = ({ renders }: RunRecord) =>
  new Map(
    renders.flatMap((render) =>
      render.preset === 'P0-identity' && isDone(render) ? [[render.chart, render.pixelHash]] : [],
    ),
  );

/**
 * Goes through the renders of run A and looks up each one's partner in B by file name. A render
 * that B alone has gets no entry, so the order of the folders matters.
 */
export async function compareRuns(folderA: string, folderB: string, reportFolder: string) {
  const [runA, runB] = [await readRun(folderA), await readRun(folderB)];
  const warnings = guardRails(runA, runB);
  const name = `parity-${runA.label}-vs-${runB.label}`;
  // The labels come from the records, so inFolder sees them before the first folder is made: one
  // with a slash throws while nothing is written yet.
  const jsonPath = inFolder(reportFolder, `${name}.json`);
  const htmlPath = inFolder(reportFolder, `${name}.html`);
  await mkdir(join(reportFolder, 'diff'), { recursive: true });

  const rendersOfB = new Map(runB.renders.map((render) => [render.file, render]));
  // A chart with no finished identity render has no hash here, and no preset on it can then be
  // found unchanged.
  const [identityA, identityB] = [identityHashes(runA), identityHashes(runB)];
  const chartsWarnedOf = new Set<string>();

  type Outcome = Pick<ReportEntry, 'verdict' | 'reason' | 'metrics' | 'images'>;

  // Checks go from cheap to dear: missing partner, failed render, missing files, hashes, and only
  // then the decoded pixels. The first three end as an ERROR entry for this pair, and the other
  // pairs are still judged.
  async function judge(a: RenderRecord, b?: RenderRecord): Promise<Outcome> {
    const error = (reason: string): Outcome => ({ verdict: 'ERROR', reason });
    if (!b) return error(`${runB.label} 缺少该渲染结果`);
    if (!isDone(a) || !isDone(b)) return error(`渲染失败：A=${a.error ?? 'ok'} / B=${b.error ?? 'ok'}`);
    const warning = sourceWarning(a, b);
    if (warning && !chartsWarnedOf.has(a.chart)) {
      // Many presets can share a chart, so its warning is given once. It joins those of guardRails
      // in the array the report is built with.
      chartsWarnedOf.add(a.chart);
      warnings.push(warning);
    }
    const images = { a: inFolder(folderA, a.file), b: inFolder(folderB, a.file), diff: null };
    if (!existsSync(images.a) || !existsSync(images.b)) return error('PNG 文件缺失');

    const identical = a.pixelHash === b.pixelHash;
    // Each side is held against the identity render of its own run, so differences between the
    // machines don't hide an effect that is missing on both. The identity preset is left out
    // because it would match itself.
    const isUnchanged =
      a.preset !== 'P0-identity' &&
      a.pixelHash === identityA.get(a.chart) &&
      b.pixelHash === identityB.get(a.chart);
    // Has to come before the check for identical: two renders that both did nothing may well be
    // equal and would then pass.
    if (isUnchanged || (lacksMask(a) && lacksMask(b))) {
      const why = isUnchanged ? '与恒等档逐字节相同' : '两端遮罩均不可用';
      const told = [...new Set([...a.warnings, ...b.warnings])].join('; ');
      return {
        verdict: 'VACUOUS',
        reason: `该档在这张图上没有产生任何变化（${why}），两端一致不能证明这一功能已对齐。${told && `渲染器提示：${told}`}`,
        metrics: { comparable: true, identical, maxAbsDiff: 0 },
        images,
      };
    }
    if (identical) {
      const none = { maxAbsDiff: 0, meanAbsDiff: 0, diffPixels: 0, diffPixelPct: 0 };
      return {
        ...{ verdict: 'PASS', reason: '像素哈希一致，逐像素完全相同', images },
        metrics: { comparable: true, identical, ...none, deltaE: { mean: 0, p99: 0, max: 0 } },
      };
    }
    const [pixelsA, pixelsB] = await Promise.all([decodeRgb(images.a), decodeRgb(images.b)]);
    const { width, height } = a;
    const metrics = compareRgbBuffers(pixelsA.data, pixelsB.data, { width, height });
    const diff =
      metrics.comparable && !metrics.identical
        ? inFolder(join(reportFolder, 'diff'), a.file.replace('.png', '.diff.png'))
        : null;
    if (diff)
      await sharp(diffHeatmap(pixelsA.data, pixelsB.data), { raw: { width, height, channels: 3 } })
        .png({ compressionLevel: 9 })
        .toFile(diff);
    return { ...verdictFor(a.tier, metrics), metrics, images: { ...images, diff } };
  }

  const entries: ReportEntry[] = [];
  // One pair after another keeps run A's order and holds the decoded pixels of one pair at a time.
  for (const a of runA.renders) {
    const b = rendersOfB.get(a.file);
    const { preset, chart, tier, file, presetTier = tier, chartTier = tier } = a;
    entries.push({
      ...{ preset, chart, tier, file, presetTier, chartTier, msA: a.ms, msB: b?.ms },
      ...(await judge(a, b)),
    });
  }

  const count = (...verdicts: Verdict[]) =>
    entries.filter(({ verdict }) => verdicts.includes(verdict)).length;
  const side = ({ label, platform, arch, parityMode, sharpVersions }: RunRecord): ReportSide => ({
    ...{ label, platform, arch, parityMode, vips: sharpVersions?.vips },
  });
  const report: ParityReport = {
    generatedAt: new Date().toISOString(),
    a: side(runA),
    b: side(runB),
    warnings,
    summary: {
      total: entries.length,
      pass: count('PASS'),
      fail: count('FAIL'),
      review: count('REVIEW', 'REVIEW-FAIL'),
      vacuous: count('VACUOUS'),
      error: count('ERROR'),
      identical: entries.filter(({ metrics }) => metrics?.comparable && metrics.identical).length,
    },
    presetLegend: runA.presets ?? [],
    entries,
  };
  await writeJson(jsonPath, report);
  await writeFile(htmlPath, buildHtml(report, reportFolder));
  return { report, jsonPath, htmlPath };
}

/** Answers whether no render is wrong. */
export function tellReport({ report, jsonPath, htmlPath }: Awaited<ReturnType<typeof compareRuns>>): boolean {
  const { a, b, warnings, summary, entries } = report;
  console.log(`\n${a.label}  vs  ${b.label}`);
  for (const warning of warnings) console.log(`  ⚠ ${warning}`);
  const { total, pass, fail, review, vacuous, error, identical } = summary;
  console.log(
    `\n  合计 ${total} | 通过 ${pass} | 失败 ${fail} | 待评审 ${review} | 空转 ${vacuous} | 错误 ${error} | 完全一致 ${identical}`,
  );
  for (const { verdict, preset, chart, reason } of entries)
    if (verdict === 'FAIL' || verdict === 'ERROR') console.log(`  ✗ ${preset} / ${chart} — ${reason}`);
  for (const { verdict, preset, chart } of entries)
    if (verdict === 'VACUOUS') console.log(`  ○ ${preset} / ${chart} — 空转，未覆盖到该功能`);
  console.log(`\nJSON → ${jsonPath}\nHTML → ${htmlPath}`);
  return fail + error === 0;
}

export async function run(...args: string[]) {
  const { last, others } = readArguments(args, ['--out']);
  // An --out with nothing behind it comes back among the others and is dropped here rather than
  // taken for a folder. Folders beyond the second are ignored.
  const [folderA, folderB] = others.filter((argument) => !argument.startsWith('--'));
  if (!folderB) {
    const command = 'npm run parity:compare --';
    throw new Error(
      `用法：${command} <dirA> <dirB> [--out <reportDir>]\n例：${command} eval/parity/golden/darwin-arm64 eval/parity/golden/win32-x64`,
    );
  }
  const reportFolder = folderOption(last('--out'), reportsFolder);
  const compared = await compareRuns(resolve(folderA), resolve(folderB), reportFolder);
  if (!tellReport(compared)) process.exitCode = 1;
}
