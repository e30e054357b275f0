import { clamp } from '#shared/clamp';
import type { ClothingMatte, MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { modelMissing } from '../ai/model-files';
import { computePersonParts } from './hair-matting-engine';

/** How much of the garments' height lies in the soft border between upper and lower ones. */
const BORDER = 0.1;

/** The garments in a frame. Holds up the event loop, as the search for people does, which knows them too. */
export async function computeClothingMatte(
  onnxPath: string | null,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<ClothingMatte> {
  if (onnxPath === null) throw modelMissing('clothing', 'missing');
  const { clothing } = await computePersonParts(onnxPath, rgb, width, height);
  return divideGarments(clothing);
}

/** Where no model knows garments: all of a person that isn't skin. */
export function computeClothingMatteFallback(
  person: Float32Array,
  width: number,
  height: number,
  skin: Float32Array,
  skinWidth: number,
  skinHeight: number,
): ClothingMatte {
  const bare = { data: skin, width: skinWidth, height: skinHeight };
  const isSkin = (at: number) =>
    skin.length > 0
      ? planeValueAt(bare, ((at % width) + 0.5) / width, (Math.floor(at / width) + 0.5) / height)
      : 0;
  const data = person.map((value, at) => clamp(value * (1 - isSkin(at)), 0, 1));
  return { ...divideGarments({ data, width, height }), source: 'person-skin-fallback' };
}

/** The model knows garments as a whole. They are divided at the middle of their height, where a belt mostly is. */
export function divideGarments({ data, width, height }: MattePlane): ClothingMatte {
  const isWorn = (value: number) => value > 0.5;
  const top = Math.floor(Math.max(0, data.findIndex(isWorn)) / width);
  const bottom = Math.floor(Math.max(0, data.findLastIndex(isWorn)) / width);
  const border = Math.max(1, BORDER * (bottom - top));
  const lowerShare = (at: number) =>
    clamp((Math.floor(at / width) - (top + bottom) / 2) / border + 0.5, 0, 1);
  const lower = data.map((value, at) => value * lowerShare(at));
  const upper = data.map((value, at) => value - lower[at]);
  return { clothing: data, upper, lower, width, height, source: 'schp' };
}
