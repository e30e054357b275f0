import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { cpus } from 'node:os';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { InferenceSession } from 'onnxruntime-node';
import { skySessionOptions } from '../src/main/ai/sky-session-options';
import { getOrt } from '../src/main/editor/onnx-runtime-loader';
import { SKY_MATTING_CANVAS_SIZE as CANVAS } from '../src/main/editor/sky-matting-engine';

const MODEL = 'resources/sky-matting/sky_matting_safe.onnx';
const MARK = 'PROBE_RESULT ';
const TIMEOUT_MS = 10 * 60_000;
const MEAN = [0.485, 0.456, 0.406];
const DEVIATION = [0.229, 0.224, 0.225];

const SAFE = { extra: { mlas: { disable_kleidiai: '1' } } };
const isMac = process.platform === 'darwin';

const CASES: { id: string; label: string; options: InferenceSession.SessionOptions }[] = [
  { id: 'cpu-default', label: 'CPU EP, no options', options: {} },
  { id: 'cpu-safe', label: 'CPU EP + mlas.disable_kleidiai (what Windows ships)', options: SAFE },
  {
    id: 'cpu-1thread',
    label: 'CPU EP + disable_kleidiai + single intra-op thread',
    options: { ...SAFE, intraOpNumThreads: 1, interOpNumThreads: 1 },
  },
  ...(isMac
    ? [{ id: 'coreml', label: 'CoreML EP + cpu fallback (what macOS ships)', options: skySessionOptions() }]
    : []),
];
const SHIPPING = isMac ? 'coreml' : 'cpu-safe';

interface Metrics {
  sessionMs: number;
  runMs: number;
  count: number;
  mean: number;
  min: number;
  max: number;
}
type Verdict = 'OK' | 'CRASH' | 'FAIL' | 'TIMEOUT';
interface Result {
  case: string;
  label: string;
  verdict: Verdict;
  detail: string;
  metrics: Metrics | null;
  stderrTail: string;
}

/** Whether the sky model runs on this machine, with each way to set up its runtime in a process of its own. */
export async function run(...args: string[]) {
  const { values } = parseArgs({
    args,
    options: { model: { type: 'string' }, json: { type: 'string' }, case: { type: 'string' } },
  });
  const model = resolve(values.model ?? MODEL);
  if (values.case !== undefined) return runCase(values.case, model);
  if (!existsSync(model)) {
    console.log(`找不到模型：${model}\n模型不随源码保存，请先运行 npm run models:fetch 获取。`);
    process.exitCode = 2;
    return;
  }

  const cpu = cpus()[0]?.model;
  const runtime = getOrt().env.versions.common;
  console.log(`换天空 ONNX 崩溃探测
  平台          ${process.platform}-${process.arch}（${cpu ?? '?'}）
  ONNX Runtime  ${runtime}
  模型          ${model}
  输入          1×3×${CANVAS}×${CANVAS}
  用例          ${CASES.length}（各自独立子进程）
`);
  const results: Result[] = [];
  for (const { id, label } of CASES) {
    process.stdout.write(`→ ${id.padEnd(12)} ${label} … `);
    const result = { ...(await probe(id, model)), label };
    results.push(result);
    tell(result);
  }
  const shipping = results.find((result) => result.case === SHIPPING);
  conclude(results, shipping);
  if (values.json !== undefined) {
    const path = resolve(values.json);
    const { platform, arch } = process;
    const report = { platform, arch, cpu: cpu ?? null, onnxruntime: runtime, model, canvas: CANVAS, results };
    await writeFile(path, `${JSON.stringify(report, null, 2)}\n`);
    console.log(`\n报告：${path}`);
  }
  process.exitCode = shipping?.verdict === 'OK' ? 0 : 1;
}

async function runCase(id: string, model: string) {
  const found = CASES.find((one) => one.id === id);
  if (!found) throw new Error(`unknown case: ${id}`);
  const { InferenceSession, Tensor } = getOrt();
  const start = performance.now();
  const session = await InferenceSession.create(model, found.options);
  const created = performance.now();
  const input = new Tensor('float32', drawnSky(), [1, 3, CANVAS, CANVAS]);
  const drawn = performance.now();
  const { alpha } = await session.run({ refine_image: input });
  const runMs = performance.now() - drawn;
  const data = alpha.data as Float32Array;
  const metrics: Metrics = {
    sessionMs: Math.round(created - start),
    runMs: Math.round(runMs),
    count: data.length,
    mean: data.reduce((sum, value) => sum + value, 0) / data.length,
    min: data.reduce((a, b) => Math.min(a, b), Infinity),
    max: data.reduce((a, b) => Math.max(a, b), -Infinity),
  };
  console.log(MARK + JSON.stringify(metrics));
}

/** The same on each machine, so that their answers can be compared. */
function drawnSky(): Float32Array {
  const planes = new Float32Array(3 * CANVAS * CANVAS);
  for (let y = 0, at = 0; y < CANVAS; y++) {
    const h = y / CANVAS;
    for (let x = 0; x < CANVAS; x++, at++) {
      const ripple = 0.05 * Math.sin((x / CANVAS) * 12);
      const colour =
        h < 0.5 ? [0.45 + 0.4 * h + ripple, 0.6 + 0.3 * h, 0.9 - 0.1 * h] : [0.35 + ripple, 0.34, 0.3];
      colour.forEach((value, i) => (planes[i * CANVAS * CANVAS + at] = (value - MEAN[i]) / DEVIATION[i]));
    }
  }
  return planes;
}

function probe(id: string, model: string): Promise<Omit<Result, 'label'>> {
  const program = ['scripts/run-source.mjs', 'scripts/probe-sky-matting-crash.ts'];
  const child = spawn(process.execPath, [...program, '--case', id, '--model', model], {
    stdio: ['ignore', 'pipe', 'pipe'],
    timeout: TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  const [out, error] = [child.stdout, child.stderr].map((stream) => {
    const parts: Buffer[] = [];
    stream.on('data', (part: Buffer) => parts.push(part));
    return () => Buffer.concat(parts).toString();
  });
  const start = performance.now();
  return new Promise((settle, reject) => {
    child.on('error', reject);
    child.on('close', (status, signal) => {
      const line = out()
        .split('\n')
        .find((one) => one.startsWith(MARK));
      const isLate = signal === 'SIGKILL' && performance.now() - start >= TIMEOUT_MS;
      settle({
        case: id,
        ...(isLate
          ? { verdict: 'TIMEOUT', detail: `no result in ${TIMEOUT_MS / 1000}s` }
          : describeExit(status, signal)),
        metrics: line ? (JSON.parse(line.slice(MARK.length)) as Metrics) : null,
        stderrTail: error().trim().split('\n').slice(-6).join('\n'),
      });
    });
  });
}

/** Windows tells faults of native code as a status. */
const FAULTS: Record<number, string> = {
  0xc0000005: 'EXCEPTION_ACCESS_VIOLATION',
  0xc000001d: 'EXCEPTION_ILLEGAL_INSTRUCTION',
  0xc00000fd: 'EXCEPTION_STACK_OVERFLOW',
  0xc0000409: 'STATUS_STACK_BUFFER_OVERRUN',
};

export function describeExit(
  status: number | null,
  signal: string | null,
): { verdict: Verdict; detail: string } {
  if (signal) return { verdict: 'CRASH', detail: `killed by ${signal}` };
  const code = (status ?? 0) >>> 0;
  if (code === 0) return { verdict: 'OK', detail: 'exit 0' };
  const fault = FAULTS[code];
  return fault
    ? { verdict: 'CRASH', detail: `${fault} (0x${code.toString(16)})` }
    : { verdict: 'FAIL', detail: `exit ${status}` };
}

function tell({ case: id, verdict, detail, metrics, stderrTail }: Result) {
  console.log(`${verdict}  ${metrics ? `${metrics.sessionMs}ms init / ${metrics.runMs}ms run` : detail}`);
  if (verdict === 'OK' || !stderrTail) return;
  console.log(stderrTail.replace(/^/gm, '    '));
  if (id === 'coreml' && stderrTail.includes('Failed to create MLModel'))
    console.log('    ↑ 若当前终端受沙箱/权限限制，CoreML 编译会失败并非模型问题；请在普通终端重跑本用例。');
}

function conclude(results: readonly Result[], shipping: Result | undefined) {
  if (shipping?.verdict === 'OK') {
    console.log(`\n结论：本机换天空可用（${shipping.label}）。`);
    if (!shipping.metrics) return;
    const [mean, min, max] = (['mean', 'min', 'max'] as const).map((name) =>
      shipping.metrics![name].toFixed(6),
    );
    console.log(
      `      alpha mean ${mean} / min ${min} / max ${max} —— 与另一端同用例对比即可判断数值是否对齐。`,
    );
    return;
  }
  console.log(
    `\n结论：本机换天空在实际发版配置下 ${shipping?.verdict ?? '未测到'}（${shipping?.detail ?? '-'}）。`,
  );
  const other = results.find(({ verdict }) => verdict === 'OK');
  console.log(
    other
      ? `      但 ${other.case} 是通的 —— 可作为该平台的执行器候选。`
      : '      所有配置都失败：该平台需要换执行器或换模型导出，不能只调 session 参数。',
  );
}
