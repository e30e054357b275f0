import { execFile } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { chromium, type Page } from 'playwright-core';
import { modelPath } from '../../src/main/ai/model-files';
import { findBrowser } from '../../src/shell/browser';
import { contentTypeOf } from '../../src/shell/content-types';

interface Trial {
  /** The first answer, with all that it needs to load. */
  startMs: number;
  runMs: number;
  /** MB. */
  memory: number | null;
}

/** What all of the vision runtime's models have in common. */
interface VisionTask {
  createFromOptions(
    runtime: object,
    options: object,
  ): Promise<Record<'detect' | 'segment', ((picture: HTMLImageElement) => { close?(): void }) | undefined>>;
}

const PICTURE = resolve('resources/icon.png');
const VISION = resolve('node_modules/@mediapipe/tasks-vision');

export const usage = {
  text: `Usage: npm run models:check
Loads and runs each AI model that is there, and tells which tools have all of theirs.`,
};

/** Loads each model that is there, runs it on a small picture, and tells which tools have all of theirs. */
export async function run() {
  const { models } = JSON.parse(readFileSync('resources/ci-models.manifest.json', 'utf8')) as {
    models: { tools: string[]; path: string; required: boolean }[];
  };
  const vision = await openVision();
  const working = new Map<string, boolean>();
  for (const { tools, path, required } of models) {
    const name = path.slice('resources/'.length);
    const file = modelPath(name);
    const isThere = existsSync(file);
    let told = required ? 'missing' : 'not here, and not needed';
    let works = isThere || !required;
    if (isThere) {
      told = `${(statSync(file).size / 1e6).toFixed(1)} MB`;
      try {
        const trial = await (name.endsWith('.onnx') ? tryOnnx(file) : vision.tryModel(file));
        if (trial) told += ` · ${describe(trial)}`;
      } catch (error) {
        works = false;
        told += ` · fails: ${String((error as { stderr?: string }).stderr || error).trim()}`;
        process.exitCode = 1;
      }
    }
    console.log(`${name.padEnd(46)} ${told}`);
    for (const tool of tools) working.set(tool, works && working.get(tool) !== false);
  }
  await vision.close();
  const those = (works: boolean) => [...working].filter((tool) => tool[1] === works).map(([tool]) => tool);
  console.log(`\nWork: ${those(true).join(', ') || 'none'}\nDon't: ${those(false).join(', ') || 'none'}`);
}

const describe = ({ startMs, runMs, memory }: Trial) =>
  `first answer ${startMs.toFixed()} ms, then ${runMs.toFixed()} ms${memory === null ? '' : `, ${memory.toFixed()} MB of memory`}`;

async function tryOnnx(file: string): Promise<Trial> {
  const { stdout } = await promisify(execFile)(process.execPath, [
    'scripts/models/try-onnx.mjs',
    file,
    PICTURE,
  ]);
  return JSON.parse(stdout) as Trial;
}

const VISION_TASKS: Record<string, string> = {
  'face_landmarker.task': 'FaceLandmarker',
  'pose_landmarker_heavy.task': 'PoseLandmarker',
  'selfie_segmenter.tflite': 'ImageSegmenter',
};

/** The page's models run in a browser, each in a page of its own. */
async function openVision() {
  let model = '';
  const server = createServer((request, response) => {
    const path = new URL(request.url!, 'http://here').pathname;
    const file = path === '/model' ? model : path === '/picture.png' ? PICTURE : join(VISION, path);
    const answer = path === '/' ? Promise.resolve('') : readFile(file);
    answer.then(
      (body) =>
        response
          .writeHead(200, { 'content-type': path === '/' ? 'text/html' : contentTypeOf(path) })
          .end(body),
      () => response.writeHead(404).end(),
    );
  }).listen(0, '127.0.0.1');
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--enable-unsafe-swiftshader'],
  });
  return {
    async tryModel(file: string): Promise<Trial | null> {
      const task = Object.entries(VISION_TASKS).find(([name]) => file.endsWith(name))?.[1];
      if (!task) return null;
      model = file;
      const page = await browser.newPage();
      try {
        await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
        await page.addScriptTag({
          type: 'module',
          content: "import * as vision from '/vision_bundle.mjs'; globalThis.vision = vision;",
        });
        await page.waitForFunction('globalThis.vision');
        return { ...(await page.evaluate(tryInPage, task)), memory: await memoryOf(page) };
      } finally {
        await page.close();
      }
    },
    async close() {
      await browser.close();
      server.close();
    },
  };
}

/** Of the page's own process; only Linux tells it. */
async function memoryOf(page: Page): Promise<number | null> {
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const sizes = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => {
      const status = `/proc/${id}/status`;
      return existsSync(status) ? Number(/VmHWM:\s+(\d+)/.exec(readFileSync(status, 'utf8'))?.[1]) / 1024 : 0;
    });
  return Math.max(...sizes) || null;
}

async function tryInPage(task: string) {
  const { vision } = globalThis as unknown as { vision: Record<string, VisionTask> };
  const runtime = {
    wasmLoaderPath: '/wasm/vision_wasm_internal.js',
    wasmBinaryPath: '/wasm/vision_wasm_internal.wasm',
  };
  const picture = new Image();
  picture.src = '/picture.png';
  await picture.decode();
  const start = performance.now();
  const model = await vision[task].createFromOptions(runtime, {
    baseOptions: { modelAssetPath: '/model', delegate: 'CPU' },
  });
  const look = () => (model.detect?.(picture) ?? model.segment?.(picture))?.close?.();
  look();
  const first = performance.now();
  look();
  return { startMs: first - start, runMs: performance.now() - first };
}
