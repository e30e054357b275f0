/** `npm run parity:golden [-- OPTIONS]`: renders each preset over each chart as an export would. */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile } from 'node:fs/promises';
import { dirname, extname, join, relative, resolve } from 'node:path';
import sharp from 'sharp';
import { isParityMode } from '#parity-mode';
import { defaultGeometry } from '#shared/editor-types';
import { errorMessage } from '#shared/error-message';
import { renderFullResolution } from '../../src/main/editor/export-render';
import type { Tier } from './charts';
import {
  chartsFolder,
  goldenRoot,
  inFolder,
  photosFolder,
  readArguments,
  root,
  shortHash,
  writeJson,
} from './files';
import { CHARTS_MANIFEST, type ChartsManifest } from './make-charts';
import { DEFAULT_PRESET_IDS, PRESETS, presetById, type Preset } from './presets';
import { readRun, RUN_RECORD, type DoneRender, type RenderRecord, type RunRecord } from './run-record';

/**
 * One picture to render, either a chart or a photograph. The id goes into the file name of each
 * render, so it must be unique within a run.
 */
interface Input extends Pick<DoneRender, 'sourceKind' | 'sourceHash'> {
  id: string;
  path: string;
  tier: Tier;
}

const PICTURES = ['.jpg', '.jpeg', '.png', '.tif', '.tiff', '.webp'];
const RAW_FILES = ['.cr2', '.cr3', '.nef', '.arw', '.dng', '.raf', '.orf', '.rw2'];

/**
 * From the strictest tier to the loosest; the position in this string is the rank.
 */
const TIER_ORDER = 'ABC';

/**
 * The looser of the two tiers decides. P1 (A) over a photograph (B) is judged as B, and P7 (C)
 * over an A chart stays C.
 */
function effectiveTier(preset: Tier, chart: Tier): Tier {
  return TIER_ORDER.indexOf(chart) > TIER_ORDER.indexOf(preset) ? chart : preset;
}

export async function chartsIn(folder: string): Promise<Input[]> {
  const manifest = join(folder, CHARTS_MANIFEST);
  if (!existsSync(manifest)) throw new Error(`未找到基准图清单 ${manifest}\n请先运行：npm run parity:charts`);
  // The hash comes from the manifest, where it stands for the decoded pixels, whereas a
  // photograph's is taken from the bytes of its file.
  const { charts } = JSON.parse(await readFile(manifest, 'utf8')) as ChartsManifest;
  return charts.map(({ id, file, tier, decodedPixelHash }) => ({
    ...{ id, tier, path: inFolder(folder, file) },
    ...{ sourceKind: 'chart-decoded', sourceHash: decodedPixelHash },
  }));
}

async function photosIn(folder: string): Promise<Input[]> {
  // Having no photographs is normal, so a missing folder gives an empty list, while missing charts
  // are an error.
  if (!existsSync(folder)) return [];
  const names = (await readdir(folder)).filter(
    (name) =>
      !name.startsWith('.') &&
      name !== 'contact-sheet.png' &&
      [...PICTURES, ...RAW_FILES].includes(extname(name).toLowerCase()),
  );
  // Relies on the filter above: with no extension the slice would end at 0 and give an empty stem.
  const stemOf = (name: string) => name.slice(0, -extname(name).length);
  const inputs: Input[] = [];
  // readdir promises no order, so the names are sorted for the renders and the record to follow
  // the same order on each machine.
  for (const name of names.sort()) {
    const path = join(folder, name);
    // A RAW file and its JPEG must not write over each other's renders.
    const isAlone = names.filter((other) => stemOf(other) === stemOf(name)).length === 1;
    // IMG_1.ARW beside IMG_1.JPG become photo-IMG_1.ARW and photo-IMG_1.JPG, while a lone
    // IMG_2.JPG is photo-IMG_2. Adding a sibling later therefore changes the id, and with it the
    // names of the renders.
    inputs.push({
      ...{ id: `photo-${isAlone ? stemOf(name) : name}`, path, tier: 'B' },
      ...{ sourceKind: 'photo-file', sourceHash: shortHash(await readFile(path)) },
    });
  }
  return inputs;
}

async function renderOne(preset: Preset, input: Input, folder: string): Promise<RenderRecord> {
  const start = performance.now();
  // This name identifies a render: later runs use it to decide which entries to replace, and a
  // renewal to find the earlier render.
  const file = `${preset.id}__${input.id}.png`;
  // The part that a finished and a failed render share. Both the tier that counts and the two it
  // came from are kept, so the report can say which side decided.
  const by = {
    ...{ preset: preset.id, tier: effectiveTier(preset.tier, input.tier) },
    ...{ presetTier: preset.tier, chartTier: input.tier, chart: input.id, file },
  };
  // A function, because the time must be read when the render ends or fails and not when this
  // object is made.
  const when = () => ({
    ms: Math.round(performance.now() - start),
    renderedAt: new Date().toISOString(),
  });
  try {
    const frame = await renderFullResolution(input.path, preset.params, defaultGeometry());
    const { width, height } = frame;
    // The frame has four channels per pixel. Dropping alpha leaves width × height × 3 bytes, which
    // are both hashed and written, so the hash and the picture tell of the same pixels.
    const rgb = await sharp(frame.pixels, { raw: { width, height, channels: 4 } })
      .removeAlpha()
      .raw()
      .toBuffer();
    // PNG is lossless and the palette is off, so reading the file gives back the hashed values.
    // The hash doesn't cover the file's compression.
    await sharp(rgb, { raw: { width, height, channels: 3 } })
      .png({ compressionLevel: 9, palette: false })
      .toFile(inFolder(folder, file));
    const { sourceKind, sourceHash } = input;
    return {
      ...{ ...by, width, height, pixelHash: shortHash(rgb), sourceKind, sourceHash },
      ...{ ...when(), warnings: frame.warnings ?? [] },
    };
  } catch (error) {
    // A failure becomes an entry of its own, so one bad input doesn't cost the run its other
    // renders. The caller counts these entries for the exit code.
    return { ...by, error: errorMessage(error), ...when() };
  }
}

function lineOf(render: RenderRecord): string {
  const ms = `${String(render.ms).padStart(6)}ms`;
  if (render.error !== undefined) return `  ✗ ${render.file.padEnd(42)} ${ms}  ${render.error}`;
  const warnings = render.warnings.length > 0 ? `  ⚠ ${render.warnings.join('; ')}` : '';
  return `  ✓ ${render.file.padEnd(42)} ${ms}  ${render.pixelHash}${warnings}`;
}

/** What an earlier run has rendered and this one hasn't stays in the record. */
export async function renderRun(
  folder: string,
  label: string,
  presets: readonly Preset[],
  inputs: readonly Input[],
  { tell = () => {}, skyWorkerParityAware = null }: RunOptions = {},
) {
  await mkdir(folder, { recursive: true });
  const renders: RenderRecord[] = [];
  for (const preset of presets) {
    // One render at a time: if they overlapped, each one's ms would include waiting for the
    // others.
    for (const input of inputs) {
      const render = await renderOne(preset, input, folder);
      renders.push(render);
      tell(lineOf(render));
    }
  }
  // Read only now, just before it is replaced. The record isn't written during the renders, so a
  // run broken off midway leaves the earlier record as it was.
  const previous = existsSync(join(folder, RUN_RECORD)) ? await readRun(folder) : null;
  // Matched by file name. If 14 renders are on record and one preset is run again on two inputs,
  // 12 are kept and two replaced. A new failure also replaces an earlier success.
  const kept = previous?.renders.filter(({ file }) => renders.every((render) => render.file !== file)) ?? [];
  // Presets rendered now are described by their present params, the others as they were recorded.
  const keptPresets = previous?.presets.filter(({ id }) => presets.every((preset) => preset.id !== id)) ?? [];
  // The fields about the machine and the mode describe this run, though kept renders may come from
  // one with other settings.
  const record: RunRecord = {
    generatedAt: new Date().toISOString(),
    label,
    platform: process.platform,
    arch: process.arch,
    parityMode: isParityMode,
    skyWorkerParityAware,
    coreThreads: process.env.PELLUX_CORE_THREADS ?? null,
    sharpVersions: sharp.versions,
    presets: [
      ...keptPresets,
      ...presets.map(({ id, name, tier, expectedEffect, params }) => ({
        ...{ id, name, tier, expectedEffect, params },
      })),
    ],
    renders: [...kept, ...renders],
  };
  await writeJson(join(folder, RUN_RECORD), record);
  return { renders, kept: kept.length };
}

interface RunOptions extends Partial<Pick<RunRecord, 'skyWorkerParityAware'>> {
  tell?: (line: string) => void;
}

/** Whether the program, or any part that it loads, reads the switch: one built before there was one would ignore it. */
async function isParityAware(program: string, seen = new Set<string>()): Promise<boolean> {
  // Shared by the whole recursion, so parts that import each other are read once and the search
  // ends.
  seen.add(program);
  const text = await readFile(program, 'utf8');
  if (text.includes('PELLUX_PARITY_MODE')) return true;
  // Follows quoted paths that begin with a dot, in from, import and require alike. Packages are
  // named without the dot and aren't searched.
  for (const [, path] of text.matchAll(/\b(?:from|import|require)\s*\(?\s*["'](\.[^"']*)["']/g)) {
    const part = resolve(dirname(program), path);
    // A path that doesn't exist exactly as written, for instance without its extension, is passed
    // over.
    if (!seen.has(part) && existsSync(part) && (await isParityAware(part, seen))) return true;
  }
  return false;
}

async function prepareSkyWorker(): Promise<boolean | null> {
  const worker = join(root, 'out/main/sky-matting-worker.js');
  // Null means that there is no built worker to ask, which the record keeps apart from false, a
  // worker that doesn't read the switch.
  if (!existsSync(worker)) return null;
  // Must be set before the first render. A path that the caller has already put in the environment
  // is left alone.
  process.env.PELLUX_SKY_WORKER_PATH ??= worker;
  const isAware = await isParityAware(worker);
  if (isParityMode && !isAware) {
    console.log(`⚠ ${relative(root, worker)} 是早于 parity mode 的构建产物，换天空仍会走 CoreML。`);
    console.log('  P8 档要参与数值对比，请先 npm run build 重新构建。\n');
  }
  return isAware;
}

function choosePresets(id: string | undefined, withMl: boolean, photosOnly: boolean): readonly Preset[] {
  // A named preset overrides the flags, so P8-sky can be rendered without --include-ml. An unknown
  // id leaves the list empty, which the caller reports.
  if (id !== undefined) return [presetById(id)].filter((preset) => preset !== null);
  if (!withMl) return PRESETS.filter((preset) => DEFAULT_PRESET_IDS.includes(preset.id));
  // Here photosOnly narrows the choice to the presets with masks. Without --include-ml it limits
  // the inputs alone, and the default presets run over the photographs.
  return photosOnly ? PRESETS.filter(({ needsMl }) => needsMl) : PRESETS;
}

/**
 * A label of nothing but spaces counts as none. The suffix keeps runs with and without parity mode
 * in separate folders, so neither replaces the other's pictures.
 */
const runLabel = () =>
  process.env.PELLUX_PARITY_LABEL?.trim() ||
  `${process.platform}-${process.arch}${isParityMode ? '-parity' : ''}`;

export async function run(...args: string[]) {
  const skyWorkerParityAware = await prepareSkyWorker();
  const { last, others } = readArguments(args, ['--preset', '--chart', '--photos']);
  const photosOnly = others.includes('--photos-only');
  const chosenPhotos = last('--photos');
  // Photographs are used when any one of these options is given; --photos counts whether or not a
  // folder came with it.
  const usesPhotos =
    photosOnly ||
    others.includes('--with-photos') ||
    others.includes('--photos') ||
    chosenPhotos !== undefined;
  const photos = chosenPhotos === undefined ? photosFolder : resolve(chosenPhotos);

  // Compared with the whole id, so a single photograph is chosen by its id with the prefix, such
  // as photo-IMG_2.
  const chart = last('--chart');
  const inputs = [
    ...(photosOnly ? [] : await chartsIn(chartsFolder)),
    ...(usesPhotos ? await photosIn(photos) : []),
  ].filter(({ id }) => chart === undefined || id === chart);
  const photoCount = inputs.filter(({ sourceKind }) => sourceKind === 'photo-file').length;
  if (usesPhotos && photoCount === 0) console.log(`（${photos} 下没有可用照片，本轮仅渲染合成图）`);

  const preset = last('--preset');
  const presets = choosePresets(preset, others.includes('--include-ml'), photosOnly);
  const suffix = (id?: string) => (id === undefined ? '' : `：${id}`);
  // Both checks come before anything is rendered or written, so a mistyped name leaves the earlier
  // run untouched.
  if (presets.length === 0) throw new Error(`没有匹配的参数档${suffix(preset)}`);
  if (inputs.length === 0) throw new Error(`没有匹配的基准图${suffix(chart)}`);

  const label = runLabel();
  const folder = inFolder(goldenRoot, label);
  console.log(`\n渲染金标：${presets.length} 档 × ${inputs.length} 图 → ${folder}`);
  console.log(`对齐模式：${isParityMode ? '已开启（差异即 bug）' : '未开启（含平台原生差）'}\n`);
  if (photoCount > 0) console.log(`${costOf(photoCount * presets.length)}\n`);

  const { renders, kept } = await renderRun(folder, label, presets, inputs, {
    ...{ skyWorkerParityAware, tell: console.log },
  });
  const failures = renders.filter(({ error }) => error !== undefined).length;
  console.log(`\n完成：${renders.length - failures} 成功 / ${failures} 失败`);
  if (kept > 0) console.log(`沿用上一轮的 ${kept} 项（本轮未重渲染）`);
  console.log(`运行记录 → ${join(folder, RUN_RECORD)}`);
  if (!isParityMode)
    console.log('\n提示：正式取证请再跑一遍 PELLUX_PARITY_MODE=1 —— 只有那一轮的差异可以直接判定为 bug。');
  // Sets the code instead of exiting: the record and the summary are complete, and the calling
  // process still learns of the failure.
  if (failures > 0) process.exitCode = 1;
}

/** Of photographs of 24 megapixels. */
function costOf(renders: number): string {
  // Reckons with 5 seconds and 50 MB for each render: 70 renders give 3.5 GB and 350 / 60, rounded
  // to 6 minutes. Small runs are told as one minute, not zero.
  const minutes = Math.max(1, Math.round((renders * 5) / 60));
  return `照片渲染 ${renders} 张，约需 ${((renders * 50) / 1000).toFixed(1)} GB 磁盘空间和 ${minutes} 分钟（按每张 2400 万像素计）`;
}
