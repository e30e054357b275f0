/*
 * Turns a finished comparison of two golden runs into one HTML page. The warnings and totals come
 * first, then the rules of the tiers, a row for each entry and the meaning of the presets. The
 * page is built as a single string, with nothing read or written here; the report folder serves
 * only to work out the addresses of the pictures. Text from the report is escaped where it enters
 * the markup, while captions and headings written in this code go in as they are.
 */
import { relative, sep } from 'node:path';
import { escapeHtml } from '../html';
import type { Tier } from './charts';
import type { ParityReport, ReportEntry, Verdict } from './compare-golden';

/**
 * The text shown for each tier. The limits are worded here for the reader; the verdicts come with
 * the entries and aren't worked out from these lines.
 */
export const TIER_RULES: Record<Tier, { scope: string; line: string }> = {
  A: { scope: '核心调色（原生引擎的纯标量处理）', line: '逐像素最大差 ≤ 1/255（目标 0）' },
  B: { scope: '解码链（libvips）；ΔE00 在 1 以内肉眼难辨', line: 'ΔE00 均值 ≤ 1.0，P99 ≤ 2.0' },
  C: { scope: 'ML 抠图（需人工评审）', line: '仅报告 + 人工评审' },
};

/**
 * The type asks for a colour for each verdict. A value outside it, as a report read from JSON
 * might hold, gets the grey of VACUOUS.
 */
const BADGES: Record<Verdict, string> = {
  PASS: '#1a7f37',
  FAIL: '#cf222e',
  REVIEW: '#9a6700',
  'REVIEW-FAIL': '#bc4c00',
  VACUOUS: '#57606a',
  ERROR: '#82071e',
};

/**
 * Put into the page itself, so no stylesheet has to travel with it.
 */
const STYLE = `
  body { margin: 32px auto; max-width: 1360px; padding: 0 24px; font: 14px/1.5 system-ui, sans-serif; color: #1f2328; }
  h1 { font-size: 22px; } h2 { font-size: 17px; margin-top: 32px; }
  small, .quiet { color: #57606a; }
  .warnings { padding: 12px 20px; background: #fff8c5; border: 1px solid #d4a72c66; border-radius: 6px; }
  .tiles { display: flex; gap: 12px; margin: 16px 0; }
  .tiles div { min-width: 88px; padding: 10px 16px; border: 1px solid #d0d7de; border-radius: 6px; text-align: center; }
  .tiles b { display: block; font-size: 24px; }
  table { width: 100%; border-collapse: collapse; }
  th, td { padding: 8px; border-bottom: 1px solid #d0d7de; text-align: left; vertical-align: top; }
  td:first-child { min-width: 128px; }
  .figures { white-space: nowrap; font-variant-numeric: tabular-nums; }
  .badge { padding: 2px 8px; border-radius: 10px; color: #fff; font-size: 12px; font-weight: 600; }
  figure { display: inline-block; margin: 0 8px 0 0; } img { display: block; max-width: 220px; }
`;

/**
 * A missing value becomes a dash, while a real zero is printed as 0.000, so nothing measured looks
 * like nothing found.
 */
const fixed = (value: number | undefined, digits: number) => value?.toFixed(digits) ?? '—';

export function buildHtml(report: ParityReport, reportFolder: string): string {
  const { a, b, generatedAt, warnings, summary, entries, presetLegend } = report;

  const side = ({ label, platform, arch, vips, parityMode }: ParityReport['a']) =>
    `<b>${escapeHtml(label)}</b>（${escapeHtml(`${platform}/${arch}，libvips ${vips ?? '—'}，对齐模式 ${parityMode ? '开' : '关'}`)}）`;

  function picture(path: string, caption: string) {
    // Relative to the report's folder, so the links hold as long as the page and the pictures keep
    // their places to each other. The parts are encoded one by one to keep the slashes: "a
    // b#1.png" becomes "a%20b%231.png". Encoding also takes care of double quotes and ampersands,
    // which would upset the attribute.
    const address = relative(reportFolder, path).split(sep).map(encodeURIComponent).join('/');
    return `<figure><a href="${address}"><img src="${address}" loading="lazy" alt=""></a><figcaption><small>${escapeHtml(caption)}</small></figcaption></figure>`;
  }

  function row(entry: ReportEntry) {
    const { preset, chart, tier, presetTier, chartTier, verdict, reason, msA, msB, images } = entry;
    // If the two pictures couldn't be compared, the whole set of figures is dropped and shown as
    // dashes.
    const metrics = entry.metrics?.comparable ? entry.metrics : undefined;
    // The value is printed as it stands, without multiplying by 100, so it must already be a
    // percentage.
    const share = metrics?.diffPixelPct === undefined ? '—' : `${fixed(metrics.diffPixelPct, 3)}%`;
    const figures = [
      `max ${metrics?.maxAbsDiff ?? '—'}`,
      `mean ${fixed(metrics?.meanAbsDiff, 4)}`,
      `diff ${share}`,
      `ΔE00 ${fixed(metrics?.deltaE?.mean, 3)} / p99 ${fixed(metrics?.deltaE?.p99, 3)}`,
    ];
    // Tells the reader when the input loosened the rule: preset A over a photograph of tier B is
    // judged as B and gets the note. If both have the same tier, or the preset's is the looser,
    // there is none.
    const byChart =
      tier === chartTier && tier !== presetTier
        ? `<br><small>由基准图决定（参数档 ${escapeHtml(presetTier)}）</small>`
        : '';
    // Without images the cell says so in words. The difference picture is optional, so an entry
    // may show two pictures or three.
    const pictures = images && [
      picture(images.a, a.label),
      picture(images.b, b.label),
      ...(images.diff ? [picture(images.diff, '差异 ×24')] : []),
    ];
    return `<tr>
      <td>${escapeHtml(preset)}<br><small>${escapeHtml(chart)}</small></td>
      <td>${escapeHtml(tier)}${byChart}</td>
      <td><span class="badge" style="background: ${BADGES[verdict] ?? BADGES.VACUOUS}">${escapeHtml(verdict)}</span><br>${escapeHtml(reason)}</td>
      <td class="figures">${figures.join('<br>')}</td>
      <td class="figures">${msA ?? '—'} / ${msB ?? '—'} ms</td>
      <td class="figures">${pictures?.join('') ?? '无图'}</td>
    </tr>`;
  }

  // Columns and rows are inserted as markup, so whoever calls this must have escaped any text from
  // the report; row and cells do so.
  const table = (columns: string[], rows: string[]) =>
    `<table><tr>${columns.map((column) => `<th>${column}</th>`).join('')}</tr>${rows.join('\n')}</table>`;
  // For rows of plain text only: markup passed in here would be shown as characters.
  const cells = (...texts: string[]) =>
    `<tr>${texts.map((text) => `<td>${escapeHtml(text)}</td>`).join('')}</tr>`;
  // Each pair is the count and its caption, in the order in which the tiles appear.
  const tiles = [
    [summary.pass, '通过'],
    [summary.fail, '失败'],
    [summary.review, '待评审'],
    [summary.vacuous, '空转'],
    [summary.error, '错误'],
    [summary.identical, '完全一致'],
  ];
  const title = 'Orvane Tavio · Mac↔Windows 对齐报告';

  return `<!doctype html>
<html lang="zh-CN">
<head><meta charset="utf-8"><title>${title}</title><style>${STYLE}</style></head>
<body>
<h1>${title}</h1>
<p>${side(a)} vs ${side(b)}</p>
<p class="quiet">生成于 ${escapeHtml(generatedAt)}</p>
${warnings.length > 0 ? `<div class="warnings"><b>前置检查</b><ul>${warnings.map((text) => `<li>${escapeHtml(text)}</li>`).join('')}</ul></div>` : ''}
<div class="tiles">${tiles.map(([count, caption]) => `<div><b>${count}</b>${caption}</div>`).join('')}</div>
<p class="quiet">「空转」= 该档在这张图上没有产生任何变化，两端一致不代表功能已对齐，需要换用 L2 真实照片重测。</p>
<h2>判据</h2>
${table(
  ['档', '范围', '通过线'],
  Object.entries(TIER_RULES).map(([tier, { scope, line }]) => cells(`Tier ${tier}`, scope, line)),
)}
<h2>逐档结果</h2>
${table(['参数档 / 图', 'Tier', '判定', '指标', '耗时 A/B', '对比'], entries.map(row))}
<h2>参数档说明（预期效果）</h2>
${table(
  ['ID', '名称', 'Tier', '预期效果'],
  presetLegend.map(({ id, name, tier, expectedEffect }) => cells(id, name, tier, expectedEffect)),
)}
</body>
</html>
`;
}
