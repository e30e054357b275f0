import { clamp } from '#shared/clamp';
import type { ClothingMatte, PersonParts } from '#shared/matte-types';

/** How much of the garments' height lies in the soft border between upper and lower ones. */
const BORDER = 0.1;

/** The model knows garments as a whole. They are divided at the middle of their height, where a belt mostly is. */
export function computeClothingMatte({ clothing }: PersonParts): ClothingMatte {
  const { data, width, height } = clothing;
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
