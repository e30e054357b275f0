/** What changed between two reports of `bench-preview-pipeline`. */
import { readFileSync } from 'node:fs';

const [beforePath, afterPath] = process.argv.slice(2);
if (!afterPath) end('usage: node scripts/compare-preview-benchmark.mjs before.json after.json');
const [before, after] = [beforePath, afterPath].map((path) => JSON.parse(readFileSync(path, 'utf8')));
if (!before.stats || !after.stats) end('missing stats in one of the reports');

const round = (value) => Math.round(value * 100) / 100;
const delta = (figure) => round(after.stats[figure] - before.stats[figure]);
const comparison = {
  scenario: after.scenario ?? before.scenario,
  previewEdge: after.previewEdge ?? before.previewEdge,
  before,
  after,
  p95GainPercent: round(((before.stats.p95 - after.stats.p95) / before.stats.p95) * 100),
  p50DeltaMs: delta('p50'),
  p95DeltaMs: delta('p95'),
  maxDeltaMs: delta('max'),
};
console.log(JSON.stringify(comparison, null, 2));

function end(message) {
  console.error(message);
  process.exit(2);
}
