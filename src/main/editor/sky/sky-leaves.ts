import { clamp } from '#shared/clamp';
import type { ClickableThings, MattePlane } from '#shared/matte-types';
import { smoothstep } from '#shared/ramps';
import knowledge from './leaf-cells.json';
import { boxMean } from './planes';
import { CELLS, cellsOf, NUMBERS } from './sky-cells';

/** How far leaves are from a piece of sky among them, in cells. */
const AMID = 4;

/** What was learnt of how leaves and twigs look to the encoder (`npm run sky:learn-leaves`): the weight of each number. */
export interface LeafKnowledge {
  weights: number[];
  bias: number;
}

/**
 * Where leaves and twigs are, with the pieces of sky among them. What else looks like the sky beside it is snow, stone or
 * water.
 */
export function leavesIn({ embeddings, letterbox }: ClickableThings, skyOdds: Float32Array): MattePlane {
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
  const data = leaves.map((value, at) =>
    Math.max(value, smoothstep(-1, 0.5, skyOdds[at]) * smoothstep(0.35, 0.6, near[at])),
  );
  return { data, ...size };
}

/** Within people there is no sky, whatever their colour. */
export const solidPeople = ({ data, ...size }: MattePlane): MattePlane => ({
  data: data.map((value) => smoothstep(0.3, 0.7, value)),
  ...size,
});
