import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type sharp from 'sharp';
import type { Tier } from './charts';
import type { Preset } from './presets';

interface RenderedBy {
  preset: string;
  /** Of the looser one: a render is as exact as what it was made from. */
  tier: Tier;
  presetTier: Tier;
  chartTier: Tier;
  /** The chart's or the photo's id. */
  chart: string;
  file: string;
  ms: number;
  renderedAt: string;
}

export interface FailedRender extends RenderedBy {
  error: string;
}

export interface DoneRender extends RenderedBy {
  error?: undefined;
  width: number;
  height: number;
  pixelHash: string;
  sourceKind: 'photo-file' | 'chart-decoded';
  /** Tells whether two runs began with the same picture. */
  sourceHash: string;
  warnings: string[];
}

export type RenderRecord = DoneRender | FailedRender;

/** What "run.json" beside the renders tells of them. */
export interface RunRecord {
  generatedAt: string;
  label: string;
  platform: string;
  arch: string;
  parityMode: boolean;
  /** Null without a built worker. */
  skyWorkerParityAware: boolean | null;
  coreThreads: string | null;
  sharpVersions: typeof sharp.versions;
  presets: Pick<Preset, 'id' | 'name' | 'tier' | 'expectedEffect' | 'params'>[];
  renders: RenderRecord[];
}

/** Its preset couldn't do what it is there for. */
export const lacksMask = ({ warnings }: DoneRender) => warnings.some((text) => text.endsWith('遮罩不可用'));

export const RUN_RECORD = 'run.json';

export async function readRun(folder: string): Promise<RunRecord> {
  const path = join(folder, RUN_RECORD);
  if (!existsSync(path)) throw new Error(`未找到 ${path}\n请先在该平台运行：npm run parity:golden`);
  return JSON.parse(await readFile(path, 'utf8')) as RunRecord;
}
