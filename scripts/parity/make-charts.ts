/** `npm run parity:charts [-- --out DIR]`: writes the test charts as pictures. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { CHARTS, type Chart, type Tier } from './charts';
import { chartsFolder, folderOption, readArguments, shortHash, writeJson } from './files';

export interface ChartManifestEntry {
  id: string;
  file: string;
  width: number;
  height: number;
  tier: Tier;
  iccProfile: string | null;
  note: string | null;
  hasReference: boolean;
  /**
   * Of the pixels as generated, before the file is written. It must agree between machines, while
   * the decoded hash also depends on the decoder and the ICC profile.
   */
  sourcePixelHash: string;
  decodedPixelHash: string;
  decodedChannels: number;
  bytes: number;
}

export interface ChartsManifest {
  generatedAt: string;
  platform: string;
  arch: string;
  sharpVersions: typeof sharp.versions;
  charts: ChartManifestEntry[];
}

export const CHARTS_MANIFEST = 'charts-manifest.json';

/**
 * Builds the pixels, writes them as PNG and reads the file back, so that the entry tells both what
 * was meant and what a decoder makes of it.
 */
async function writeChart(chart: Chart, folder: string): Promise<ChartManifestEntry> {
  const { id, tier, iccProfile = null, note = null, hasReference = false } = chart;
  const { width, height, rgb } = chart.build();
  const file = `${id}.png`;
  const picture = sharp(rgb, { raw: { width, height, channels: 3 } });
  // Changes the picture in place, so the result needs no assignment; it must come before the file
  // is written.
  if (iccProfile) picture.withIccProfile(iccProfile);
  // PNG loses nothing at this or another compression level; without a palette the pixels keep
  // their full RGB values.
  const { size } = await picture.png({ compressionLevel: 9, palette: false }).toFile(join(folder, file));
  // As the render reads it: a decoder turns a tagged chart back into sRGB.
  const decoded = await sharp(join(folder, file)).raw().toBuffer({ resolveWithObject: true });
  return {
    ...{ id, file, width, height, tier, iccProfile, note, hasReference },
    sourcePixelHash: shortHash(rgb),
    decodedPixelHash: shortHash(decoded.data),
    decodedChannels: decoded.info.channels,
    bytes: size,
  };
}

/**
 * The manifest is written after the last chart, so a chart that fails leaves the folder without a
 * new one. Callers that pass no tell get no output.
 */
export async function makeCharts(folder: string, charts = CHARTS, tell: (line: string) => void = () => {}) {
  await mkdir(folder, { recursive: true });
  const entries: ChartManifestEntry[] = [];
  for (const chart of charts) {
    const entry = await writeChart(chart, folder);
    entries.push(entry);
    const { id, width, height, sourcePixelHash, decodedPixelHash, iccProfile } = entry;
    // Padding on the outer sides lines up the x: for 640x480, two spaces go before 640 and two
    // behind 480.
    const size = `${String(width).padStart(5)}x${String(height).padEnd(5)}`;
    const hashes = `src=${sourcePixelHash} decoded=${decodedPixelHash}`;
    tell(`  ${id.padEnd(20)} ${size} ${hashes}${iccProfile ? ` icc=${iccProfile}` : ''}`);
  }
  const manifest: ChartsManifest = {
    generatedAt: new Date().toISOString(),
    platform: process.platform,
    arch: process.arch,
    sharpVersions: sharp.versions,
    charts: entries,
  };
  await writeJson(join(folder, CHARTS_MANIFEST), manifest);
  return manifest;
}

export async function run(...args: string[]) {
  const folder = folderOption(readArguments(args, ['--out']).last('--out'), chartsFolder);
  const { charts } = await makeCharts(folder, CHARTS, console.log);
  console.log(`\n${charts.length} 张基准图 → ${folder}`);
  console.log(`清单 → ${join(folder, CHARTS_MANIFEST)}`);
  console.log(
    '\n提示：两端的 sourcePixelHash 必须完全一致；否则说明生成器或脚本运行时的数值行为在两台机器上不同，之后的任何像素对比都不可信。',
  );
}
