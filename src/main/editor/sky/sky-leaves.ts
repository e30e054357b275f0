import { clamp } from '#shared/clamp';
import type { ClickableThings, MattePlane } from '#shared/matte-types';
import { smoothstep } from '#shared/ramps';
import { resampleMask } from '../local-mask';
import knowledge from './leaf-cells.json';
import { boxMean } from './planes';
import { CELLS, cellsOf, NUMBERS } from './sky-cells';

/** How far leaves are from a piece of sky among them, in cells. */
const AMID = 4;
/** Hair is told in parts of a cell. */
const FINER = 4;

/** What was learnt of how leaves and twigs look to the encoder (`npm run sky:learn-leaves`): the weight of each number. */
export interface LeafKnowledge {
  weights: number[];
  bias: number;
}

/**
 * Where leaves, twigs and flying hair are, with the pieces of sky among them. What else looks like the sky beside it is
 * snow, stone or water.
 */
export function looseThings(
  { embeddings, letterbox }: ClickableThings,
  skyOdds: Float32Array,
  hair: MattePlane | null = null,
): MattePlane {
  const size = cellsOf(letterbox);
  const odds = new Float32Array(size.width * size.height).fill(knowledge.bias);
  for (let number = 0; number < NUMBERS; number++) {
    const weight = knowledge.weights[number];
    for (let row = 0, at = 0; row < size.height; row++) {
      let from = (number * CELLS + row) * CELLS;
      for (const end = at + size.width; at < end; at++, from++) odds[at] += weight * embeddings[from];
    }
  }
  const limited = odds.map((value) => clamp(value, -4, 4));
  const leaves = boxMean(limited, size, 1).map((value) => smoothstep(0, 1, value));
  const near = boxMean(leaves, size, AMID);
  // What may be sky there is.
  const loose = leaves.map((value, at) =>
    Math.max(value, smoothstep(-2.5, -1, skyOdds[at]) * smoothstep(0.35, 0.6, near[at])),
  );
  if (!hair) return { data: loose, ...size };

  // Hair ends within a cell.
  const [width, height] = [size.width * FINER, size.height * FINER];
  const strands = resampleMask(hair.data, hair.width, hair.height, width, height);
  const data = resampleMask(loose, size.width, size.height, width, height).map((value, at) =>
    Math.max(value, smoothstep(0.02, 0.1, strands[at])),
  );
  return { data, width, height };
}

/** Within people there is no sky, whatever their colour. */
export const solidPeople = ({ data, ...size }: MattePlane): MattePlane => ({
  data: data.map((value) => smoothstep(0.3, 0.7, value)),
  ...size,
});
