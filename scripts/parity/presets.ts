/*
 * Holds the fixed sets of render parameters that a golden run applies to each input, with the tier
 * by which the results are judged and a text on what should be seen. The list is plain data: the
 * renderer walks it in order, takes the params for the render, and copies the descriptive fields
 * into the run's record. Two lookups are derived from it, one for the presets that need no mask
 * and one for a single preset by id. A new entry in the list therefore reaches both without
 * further changes.
 */
import { join } from 'node:path';
import type { ProcessParams } from '#shared/process-params';
import type { Tier } from './charts';
import { root } from './files';

/**
 * The id becomes the first part of each picture's file name and the key by which a later run
 * replaces or keeps a preset in the record. After a change of id, the old pictures and entries
 * stay beside the new ones.
 */
export interface Preset {
  id: string;
  name: string;
  tier: Tier;
  /** Needs a mask that a chart can't give. */
  needsMl?: true;
  /** By which a reviewer tells what is wrong everywhere from what differs between machines. */
  expectedEffect: string;
  /**
   * Stays in this list: the run record takes over id, name, tier, expectedEffect and params, but
   * not this.
   */
  note?: string;
  /**
   * Names just the settings that the preset moves, so P0 is an empty object. P5 holds a path built
   * from root, which the renewal of the committed run rewrites relative to it.
   */
  params: Partial<ProcessParams>;
}

/** Each isolates one stage. All numbers are sixteenths, which every machine reads as the same float. */
export const PRESETS: readonly Preset[] = [
  {
    id: 'P0-identity',
    name: '恒等',
    tier: 'A',
    expectedEffect:
      '输出与解码后的输入相同，任何可见变化都是故障。本档同时是解码链的对照：若 P0 在两端已不同，差异出在解码而非调色。',
    params: {},
  },
  {
    id: 'P1-tone',
    name: '基础影调',
    tier: 'A',
    expectedEffect: '所有灰阶变亮，越暗的灰阶提亮越多；纯黑与纯白保持不变。',
    params: {
      exposure: 0.25,
      contrast: -0.1875,
      highlights: -0.3125,
      shadows: 0.25,
      whites: 0.125,
      blacks: -0.125,
    },
  },
  {
    id: 'P2-color',
    name: '色彩',
    tier: 'A',
    expectedEffect: '略微偏暖偏绿。饱和度降低而自然饱和度提高：色卡上鲜艳的色块变淡，肤色块几乎不变。',
    params: {
      temperature: 0.1875,
      tint: -0.0625,
      saturation: -0.25,
      vibrance: 0.375,
      globalHue: 0.125,
      midtones: 0.25,
    },
  },
  {
    id: 'P3-hsl',
    name: 'HSL 八分区',
    tier: 'A',
    expectedEffect:
      '八个色相分区各自移动：色相扫描图上应看到八条边界清晰的色带，而不是整体一致的偏移；整体偏移说明分区路由本身有误。',
    params: {
      hslSaturation: 0.25,
      hslLightness: -0.125,
      hslBandHue: [0.125, -0.125, 0.25, -0.25, 0.0625, -0.0625, 0.1875, -0.1875],
      hslBandSaturation: [0.25, 0.375, -0.25, 0.5, -0.375, 0.25, -0.125, 0.125],
      hslBandLightness: [-0.125, 0.125, 0.25, -0.25, 0.0625, 0.1875, -0.0625, 0.25],
    },
  },
  {
    id: 'P4-curve-split',
    name: '曲线 + 分离色调',
    tier: 'A',
    expectedEffect:
      'S 形对比曲线，加分离色调：灰阶由中性变为双色，暗部偏橄榄绿，高光偏粉橙，中间调接近中性。',
    params: {
      toneCurves: {
        enabled: true,
        master: [0, 0.1875, 0.5, 0.8125, 1],
        r: [0, 0.3125, 0.5, 0.75, 1],
        g: [0, 0.25, 0.5, 0.75, 1],
        b: [0, 0.1875, 0.5, 0.6875, 1],
      },
      splitShadowHue: 0.5,
      splitShadowSat: 0.375,
      splitHighlightHue: 0.0625,
      splitHighlightSat: 0.3125,
      splitBalance: -0.125,
    },
  },
  {
    id: 'P5-style-lut',
    name: '风格 LUT（青橙）',
    tier: 'A',
    expectedEffect:
      '青橙电影感：肤色推向橙色，暗部与蓝色区域推向青色。LUT 以四面体插值应用，本档对插值差异最敏感。',
    params: { styleLutPath: join(root, 'resources/style-luts/teal_orange.cube'), styleLutIntensity: 1 },
  },
  {
    id: 'P6-spatial',
    name: '空间类算子',
    tier: 'A',
    expectedEffect:
      '细节与纹理增强，雾感去除，四角变暗。这是唯一让相邻像素互相影响的档，也因此是唯一能暴露多线程分块故障的档：高频图上不得出现水平接缝。',
    params: { texture: 0.4375, clarity: -0.25, dehaze: 0.3125, sharpen: 0.5, denoise: 0.25, vignette: 0.375 },
  },
  {
    id: 'P7-beauty',
    name: '人像美化（美白/红润/磨皮）',
    tier: 'C',
    needsMl: true,
    expectedEffect:
      '皮肤区域更亮更红润，瑕疵减少。依赖皮肤遮罩与磨皮模型，故为 Tier C：只有两端都用 CPU 执行器的对齐模式下才比较数值。',
    note: '脸部塑形（19 个塑形滑杆）不在本档：它需要界面进程的人脸关键点，无界面工具无法取得，渲染器会跳过并给出提示；塑形的对齐请在应用内人工检查。',
    params: { skinWhitenStrength: 0.5, skinRosyStrength: 0.375, skinRetouchStrength: 0.5 },
  },
  {
    id: 'P8-sky',
    name: '换天空',
    tier: 'C',
    needsMl: true,
    expectedEffect:
      '天空被替换为金色渐变天空。macOS 以 CoreML、Windows 以 CPU 执行器运行天空模型，除对齐模式外数值不可能一致；非对齐模式下只做目视检查。',
    params: { skyReplacePreset: 'golden', skyReplaceStrength: 0.75 },
  },
];

/**
 * Currently P0 to P6. This is what a run renders when it is given neither a preset nor
 * --include-ml.
 */
export const DEFAULT_PRESET_IDS = PRESETS.filter(({ needsMl }) => !needsMl).map(({ id }) => id);

/**
 * An unknown id gives null rather than an error; the renderer turns that into an empty choice and
 * reports it there.
 */
export const presetById = (id: string): Preset | null => PRESETS.find((preset) => preset.id === id) ?? null;
