import { clamp } from '#shared/clamp';
import type { ClothingMatte, MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import { modelMissing } from '../ai/model-files';
import { computePersonParts } from './hair-matting-engine';
import type { BelowHips } from './hip-line';

/** How much of a body's height lies in the soft border between upper and lower garments. */
const BORDER = 0.06;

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
  belowHips?: BelowHips,
): ClothingMatte {
  const bare = { data: skin, width: skinWidth, height: skinHeight };
  const isSkin = (at: number) =>
    skin.length > 0
      ? planeValueAt(bare, ((at % width) + 0.5) / width, (Math.floor(at / width) + 0.5) / height)
      : 0;
  const data = person.map((value, at) => clamp(value * (1 - isSkin(at)), 0, 1));
  return { ...divideGarments({ data, width, height }, belowHips), source: 'person-skin-fallback' };
}

/**
 * The model knows garments as a whole. They are divided at the hips, and where nothing tells where those are, at the
 * middle of their height.
 */
export function divideGarments(
  { data, width, height }: MattePlane,
  belowHips: BelowHips = belowMiddle({ data, width, height }),
): ClothingMatte {
  const [upper, lower] = [data.slice(), new Float32Array(data.length)];
  // On the event loop: a function for each cell would take twice as long.
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      if (data[at] === 0) continue;
      const place = { x: (column + 0.5) / width, y: (row + 0.5) / height };
      lower[at] = data[at] * clamp(belowHips(place) / BORDER + 0.5, 0, 1);
      upper[at] -= lower[at];
    }
  }
  return { clothing: data, upper, lower, width, height, source: 'schp' };
}

function belowMiddle({ data, width, height }: MattePlane): BelowHips {
  const isWorn = (value: number) => value > 0.5;
  const top = Math.floor(Math.max(0, data.findIndex(isWorn)) / width);
  const bottom = 1 + Math.floor(Math.max(0, data.findLastIndex(isWorn)) / width);
  return ({ y }) => (y * height - (top + bottom) / 2) / (bottom - top);
}
