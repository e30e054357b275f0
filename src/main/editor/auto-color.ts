import { dirname } from 'node:path';
import { defaultProcessParams, processColorGradeBundle, type FrameWorkOptions } from '#pellux-native';
import type { AutoColorConditions, AutoColorParams, AutoColorResult } from '#shared/auto-color-types';
import { clamp } from '#shared/clamp';
import type { FaceBox } from '#shared/face-box';
import type { RgbFrame } from '#shared/pixel-frames';
import { modelPath } from '../ai/model-files';
import { runModelAtOnce } from '../ai/model-process';
import { clearOfViolet } from './auto-color-cast';
import { finishFor, finishTable, MIDDLE, withMiddle } from './auto-color-finish';
import {
  fuseAutoColorTable,
  loadAutoColorLutAssets,
  predictFusionWeights,
  startPredictor,
  type AutoColorLutAssets,
  type FusionWeights,
} from './auto-color-lut-engine';
import {
  keepSkinCalm,
  mixLutBasePixels,
  protectNearNeutralChroma,
  resolveAutoColorAestheticScale,
  resolveAutoColorLutMixAlpha,
  scaleDominantColorDecision,
} from './auto-color-raw';
import { lightWanted, trustIn } from './auto-color-trust';
import type { Samples } from './decode/photo-codec';
import { detectDominantColorBoost } from './dominant-color';
import { faceModelPath } from './face-detectors';
import { cropFrame, fitFrame } from './findings/frames';

/** What AI colour has found for a photo: good for any picture of it, be it a preview, a tile or a file. */
export interface AutoColor extends Omit<AutoColorResult, 'basePixels'> {
  /** All that happens to a pixel, in the form of a style look. */
  table: Float32Array;
  tableSize: number;
}

interface AutoColorFiles {
  folder: string;
  model: string;
}

export function autoColorFiles(): AutoColorFiles {
  const model = modelPath('auto-color-lut/auto_color_lut_predictor.onnx');
  return { folder: dirname(model), model };
}

/** Loading the models takes longer than all the rest. */
export function startAutoColor({ model }: Pick<AutoColorFiles, 'model'> = autoColorFiles()) {
  startPredictor(model);
  startPredictor(faceModelPath());
}

const loaded = new Map<string, Promise<AutoColorLutAssets>>();

function assetsIn(folder: string): Promise<AutoColorLutAssets> {
  const known = loaded.get(folder);
  if (known) return known;
  const assets = loadAutoColorLutAssets(folder);
  loaded.set(folder, assets);
  // They may be there the next time.
  assets.catch(() => loaded.delete(folder));
  return assets;
}

/** What the models see of the photo, and what the rules do. */
const MODEL_EDGE = 640;
const FINISH_EDGE = 240;
const TRUST_EDGE = 80;

interface Seen {
  weights: FusionWeights;
  faces: FaceBox[];
  /** The whole photo, small. */
  glance: RgbFrame;
}

const looks = new WeakMap<object, { model: string; seen: Promise<Seen> }>();

/**
 * Most of the work, and the same for each run on a decode: it may begin while the hand reaches the button. It looks at
 * the whole photo as it was decoded: never at a crop of it, nor at what an earlier run has made of it.
 */
export function lookAt(photo: Samples | RgbFrame, files = autoColorFiles()): Promise<Seen> {
  const decode = 'rgb' in photo ? photo.rgb : photo.samples;
  const known = looks.get(decode);
  if (known?.model === files.model) return known.seen;
  const seen = look(photo, files);
  looks.set(decode, { model: files.model, seen });
  // The models may be there the next time.
  seen.catch(() => looks.delete(decode));
  return seen;
}

async function look(photo: Samples | RgbFrame, { folder, model }: AutoColorFiles): Promise<Seen> {
  startAutoColor({ model });
  const { meta } = await assetsIn(folder);
  const small = await fitFrame(photo, MODEL_EDGE);
  const predict = ({ rgb, width, height }: RgbFrame) => predictFusionWeights(model, meta, rgb, width, height);
  const [whole, middle, faces, glance] = await Promise.all([
    predict(small),
    cropFrame(small, MIDDLE).then(predict),
    runModelAtOnce('glimpseFaces', [small]),
    fitFrame(small, FINISH_EDGE),
  ]);
  const both = (a: number[], b: number[]) => a.map((weight, i) => withMiddle(weight, b[i]));
  const w1d = whole.w1d && middle.w1d && both(whole.w1d, middle.w1d);
  return { weights: { w3d: both(whole.w3d, middle.w3d), w1d }, faces, glance };
}

export async function predictAutoColor(
  photo: Samples | RgbFrame,
  conditions?: AutoColorConditions,
  files = autoColorFiles(),
): Promise<AutoColor> {
  const seen = await lookAt(photo, files);
  return colourFor(await assetsIn(files.folder), seen, conditions);
}

/** What follows from what the models have seen. */
async function colourFor(
  assets: AutoColorLutAssets,
  { weights, faces, glance }: Seen,
  conditions?: AutoColorConditions,
): Promise<AutoColor> {
  const { dim3d: tableSize } = assets.meta;
  // Each of these looks at one pixel alone: what they do to the table's colours, the table does to the photo's.
  const plain = plainTable(tableSize);
  const lutMixAlpha = resolveAutoColorLutMixAlpha(conditions);
  const trust = trustIn(await fitFrame(glance, TRUST_EDGE), faces);
  const [asItIs, warmth, greenness] = weights.w1d ?? [1, 0, 0];
  const sure = trust.light(warmth);
  const balance = Math.min(warmth * sure, Math.max(warmth * sure, 0) - trust.cast);
  const w1d = [asItIs, balance, greenness * sure];
  const { table: fused, balanced } = fuseAutoColorTable(assets, { ...weights, w1d });
  const own = await applyAutoColor({ table: balanced, tableSize }, glance);
  const lit = await applyAutoColor({ table: fused, tableSize }, glance);
  const tone = trust.tone * lightWanted(own, lit);
  const mended = mixLutBasePixels(balanced, fused, tone);
  const seen = { ...glance, rgb: mixLutBasePixels(own, lit, tone) };
  const finished = finishTable(mended, finishFor(seen, faces));
  // Under a cold cast, skin looks grey, and greys blue.
  const greys =
    trust.cast > 0 ? mixLutBasePixels(plain, balanced, clamp(trust.cast / -balance, 0, 1)) : plain;
  const calm = protectNearNeutralChroma(greys, keepSkinCalm(balanced, finished));
  const clean = trust.cast > 0 ? clearOfViolet(plain, calm, trust.cast) : calm;
  const table = mixLutBasePixels(plain, clean, lutMixAlpha);

  // In the photo's own colours: what the finish adds must not make one dominant.
  const decision = detectDominantColorBoost(own, glance.width, glance.height);
  const scale = resolveAutoColorAestheticScale(lutMixAlpha, conditions);
  return { table, tableSize, lutMixAlpha, decision: scaleDominantColorDecision(decision, scale) };
}

let plain = new Float32Array();

/** The table that changes nothing. */
function plainTable(size: number): Float32Array {
  if (plain.length !== 3 * size ** 3) {
    plain = Float32Array.from(
      { length: 3 * size ** 3 },
      (_, i) => (Math.floor(Math.floor(i / 3) / size ** (i % 3)) % size) / (size - 1),
    );
  }
  return plain;
}

/** Any part of the photo, pixel by pixel. */
export const applyAutoColor = (
  { table, tableSize }: Pick<AutoColor, 'table' | 'tableSize'>,
  { rgb, width, height }: RgbFrame,
  options: FrameWorkOptions = {},
): Promise<Float32Array> =>
  processColorGradeBundle(
    rgb,
    width,
    height,
    {},
    {
      ...options,
      look: { styleLutData: table, styleLutSize: tableSize, strength: 1 },
    },
  );

export async function runAutoColorOnRgb(
  folder: string,
  model: string,
  rgb: Float32Array,
  width: number,
  height: number,
  conditions?: AutoColorConditions,
): Promise<AutoColorResult> {
  if (rgb.length !== 3 * width * height)
    throw new Error(`${rgb.length} values for ${width} x ${height} pixels`);
  const photo = { rgb, width, height };
  const colour = await predictAutoColor(photo, conditions, { folder, model });
  const { decision, lutMixAlpha } = colour;
  return { basePixels: await applyAutoColor(colour, photo), decision, lutMixAlpha };
}

/** The edit that it proposes beside the table, which sets the black point as well. */
export function autoColorParams({ decision }: Pick<AutoColor, 'decision'>): AutoColorParams {
  const { hslBandSaturation, hslBandLightness, bandIndex, coverage, strength } = decision;
  return { ...defaultProcessParams(), hslBandSaturation, hslBandLightness, bandIndex, coverage, strength };
}
