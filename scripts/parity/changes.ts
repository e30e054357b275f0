/** What a comparison means for who looks at the pictures. */
import type { ParityReport } from './compare-golden';

/** CIEDE2000 is made so that 1 is the least that an eye sees, with both colours side by side. */
function visibility({ p99, max }: { p99: number; max: number }): string {
  if (p99 > 1) return '看得见';
  return max > 2 ? '只在局部看得见' : '看不出';
}

/** A line for each render that isn't as it was, to be put into a note. */
export function describeChanges({ entries }: ParityReport): string[] {
  const lines = entries.flatMap(({ preset, chart, metrics, reason }) => {
    const name = `  ${preset.padEnd(15)} ${chart.padEnd(13)}`;
    if (!metrics?.comparable) return [`${name} ${reason}`];
    const { identical, maxAbsDiff, diffPixelPct, deltaE } = metrics;
    if (identical || !deltaE) return [];
    const figures = [
      `最大差 ${String(maxAbsDiff).padStart(3)}/255`,
      `变化像素 ${diffPixelPct!.toFixed(1).padStart(5)}%`,
      `ΔE00 均值 ${deltaE.mean.toFixed(2)} / P99 ${deltaE.p99.toFixed(2)} / 最大 ${deltaE.max.toFixed(2)}`,
    ];
    return [`${name} ${figures.join('  ')}  ${visibility(deltaE)}`];
  });
  return lines.length > 0
    ? [`与提交的金标相比，${entries.length} 张中有 ${lines.length} 张变化：`, ...lines]
    : [`与提交的金标相比，${entries.length} 张全部没有变化。`];
}
