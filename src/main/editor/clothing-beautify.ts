import { correctLight, findClothFolds, type ClothPatch } from '#pellux-native';
import type { ClothFolds, ClothingMatte, MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { ClothingBeautifyProcessParams, ClothingScope } from '#shared/process-params';
import { touchedPixels } from '#shared/displayed-frame';

export interface ClothingBeautifyOptions extends ClothingBeautifyProcessParams {
  clothingMask: Float32Array;
  maskWidth: number;
  maskHeight: number;
  upperMask?: Float32Array;
  lowerMask?: Float32Array;
}

/** Finds the folds in a whole photo and smooths them at once. The stages of the edit have them found before. */
export function applyClothingBeautify(
  rgb: Float32Array,
  width: number,
  height: number,
  options: ClothingBeautifyOptions,
): Float32Array {
  const { clothingMask, upperMask, lowerMask, maskWidth, maskHeight, clothingScope } = options;
  const { clothingFineWrinkleStrength: fine, clothingCoarseWrinkleStrength: coarse } = options;
  const mask = { linked: clothingMask, upper: upperMask, lower: lowerMask }[clothingScope];
  if ((fine <= 0 && coarse <= 0) || maskWidth <= 0 || maskHeight <= 0 || !mask?.length) return rgb;
  const size = { width: maskWidth, height: maskHeight };
  const patches = foldPatches({ rgb, width, height }, { data: clothingMask, ...size });
  if (!patches) return rgb;
  const find = (patch: ClothPatch) => findClothFolds(rgb, width, height, patch, { atOnce: true });
  const folds = { fine: find(patches.fine), coarse: find(patches.coarse) };
  const shares = foldShares(folds, options, { data: mask, ...size });
  return correctLight(rgb, width, height, shares, { atOnce: true });
}

/** No band of folds ever goes altogether. */
const MOST_REMOVED = 0.6;
export const clothingStrengthCurve = (strength: number) =>
  strength <= 0 ? 0 : MOST_REMOVED * Math.sin((Math.min(1, strength) * Math.PI) / 2);

export const foldShares = (
  { fine, coarse }: ClothFolds,
  { clothingFineWrinkleStrength, clothingCoarseWrinkleStrength }: ClothingBeautifyProcessParams,
  mask: MattePlane,
) =>
  [
    { correction: fine, strength: clothingStrengthCurve(clothingFineWrinkleStrength), mask },
    { correction: coarse, strength: clothingStrengthCurve(clothingCoarseWrinkleStrength), mask },
  ].filter(({ strength }) => strength > 0);

/** As shares of a garment's size, and at least some pixels: where weave, creases, folds and the body's form part. */
const BOUNDS = [
  { share: 0.0025, least: 0.7 },
  { share: 0.015, least: 4 },
  { share: 0.06, least: 12 },
];
/** The larger ones need not be looked for in each pixel. */
const CELLS_IN_FOLD = 4;

/** How many there are, and the first and last columns and rows with any. On the event loop: it makes no objects. */
function wornCells({ data, width, height }: MattePlane) {
  let [worn, left, top, right, bottom] = [0, width, height, 0, 0];
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      if (!(data[at] > 0.1)) continue;
      worn++;
      if (column < left) left = column;
      if (column > right) right = column;
      if (row < top) top = row;
      bottom = row;
    }
  }
  return { worn, left, top, right, bottom };
}

/** Where and how to look for both kinds of folds; null for a photo without garments. */
export function foldPatches(
  { width, height }: RgbFrame,
  cloth: MattePlane,
  people = 1,
): Record<'fine' | 'coarse', ClothPatch> | null {
  const [columns, rows] = [cloth.width, cloth.height];
  const { worn, left, top, right, bottom } = wornCells(cloth);
  if (worn === 0) return null;
  const [across, down] = [width / columns, height / rows];
  const area = touchedPixels(
    {
      x: left * across,
      y: top * down,
      width: (right + 1 - left) * across,
      height: (bottom + 1 - top) * down,
    },
    { width, height },
  );
  const size = Math.sqrt((worn * across * down) / Math.max(1, people));
  const [weave, creases, folds] = BOUNDS.map(({ share, least }) => Math.max(least, share * size));
  const patch = (finest: number, broadest: number, cell: number): ClothPatch => ({
    area,
    columns: Math.max(1, Math.floor(area.width / cell)),
    rows: Math.max(1, Math.floor(area.height / cell)),
    cloth,
    finest: finest / cell,
    broadest: broadest / cell,
  });
  return {
    fine: patch(weave, creases, 1),
    coarse: patch(creases, folds, Math.max(1, Math.floor(creases / CELLS_IN_FOLD))),
  };
}

export const maskOfScope = (
  { clothing, upper, lower, width, height }: ClothingMatte,
  scope: ClothingScope,
): MattePlane => ({ data: { linked: clothing, upper, lower }[scope], width, height });
