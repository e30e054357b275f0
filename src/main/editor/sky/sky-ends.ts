import type { Size } from '#shared/rect';
import { boxMean, neighboursOf, regionsOf } from './planes';
import { NEAR, type Look } from './sky-looks';

/** What is known of a frame while its sky is looked for, one value for each place. */
export interface Sight extends Size {
  colours: Float32Array[];
  sky: Look;
  rest: Look;
  /** The decoder's odds, and those that also go by colours; the steps below change these. */
  odds: Float32Array;
  found: Float32Array;
  /** 1 for what looks just like the sky near by, wherever the decoder sees its edge. */
  alike: Uint8Array;
}

/** Odds of what is taken for sky, or for something else, after all. */
const [SKY, NO_SKY] = [4, -4];
/** Of the frame, the largest piece that is taken for sky by its colour alone: open to the rest of it, and enclosed. */
const [GAP, HOLE] = [0.05, 0.002];
/** So much of what is around leaves has to be something else. */
const AMID = 0.5;
/** A hole has some sky right beside it: on snow and water, the same colours lie further away. */
const BESIDE = 0.05;
/** Over so many places, less is no edge. */
const [WITHIN, STEP] = [4, 0.04];

/** Whether the picture has an edge between a place and what lies beyond its neighbour: edges are soft, leaves thin. */
function hasEdge({ colours }: Sight, at: number, neighbour: number): boolean {
  for (let step = 1; step <= WITHIN; step++) {
    const end = at + step * (neighbour - at);
    if (colours.some((plane) => Math.abs(plane[at] - (plane[end] ?? plane[at])) > STEP)) return true;
  }
  return false;
}

/** What lies round a piece, place by place: sky that goes on into it, and the rest with an edge between and without. */
function bordersOf(gap: readonly number[], sight: Sight) {
  const { colours, found, alike } = sight;
  const borders = { sky: 0, closed: 0, open: 0 };
  for (const at of gap) {
    for (const neighbour of neighboursOf(at, sight)) {
      if (found[neighbour] > 0) {
        const goesOn = colours.every((plane) => Math.abs(plane[at] - plane[neighbour]) < STEP);
        borders.sky += Number(goesOn);
      } else if (!alike[neighbour]) {
        borders[hasEdge(sight, at, neighbour) ? 'closed' : 'open']++;
      }
    }
  }
  return borders;
}

/** Takes in the sky between leaves and poles, which the decoder counts among them. */
export function fillGaps(sight: Sight) {
  const { found, alike, sky, rest } = sight;
  for (const gap of regionsOf((at) => found[at] <= 0 && alike[at] > 0, sight)) {
    if (gap.length > GAP * found.length) continue;
    const borders = bordersOf(gap, sight);
    // Leaves are all around. Water has a bank on one side.
    const isAmid = gap.reduce((sum, at) => sum + rest.near[at], 0) > AMID * gap.length;
    const isClosed = borders.open < borders.closed / (isAmid ? 2 : 10);
    const isHole = isAmid && gap.length < HOLE * found.length && gap.some((at) => sky.near[at] > BESIDE);
    if (isClosed && (isHole || borders.sky > Math.sqrt(gap.length) / 2))
      for (const at of gap) found[at] = SKY;
  }
}

/**
 * Where colours alone speak for sky, it ends at an edge, as between strands and leaves. Where mist or pale ground just go
 * on, the decoder is right.
 */
export function endAtEdges(sight: Sight) {
  const { found, odds } = sight;
  const isDoubtful = (at: number) => found[at] > 0 && odds[at] <= 0;
  const [open, closed] = [new Float32Array(found.length), new Float32Array(found.length)];
  for (let at = 0; at < found.length; at++) {
    if (!isDoubtful(at)) continue;
    for (const neighbour of neighboursOf(at, sight)) {
      if (found[neighbour] <= 0) (hasEdge(sight, at, neighbour) ? closed : open)[at]++;
    }
  }
  const reach = Math.round(NEAR * Math.max(sight.width, sight.height));
  const [openAround, closedAround] = [open, closed].map((plane) => boxMean(plane, sight, reach));
  for (let at = 0; at < found.length; at++)
    if (isDoubtful(at) && openAround[at] > closedAround[at] / 2) found[at] = NO_SKY;
}

/** Odds up to which the decoder surely means something else, and from which on it surely means sky. */
const SURE = { rest: -2, sky: 3 };
/** Of the frame, what is too small for a sky of its own. */
const SMALL = 0.02;

/** Whether a piece lies between people's arms or strands. Else there is ground on the other side. */
function isAmidPeople(piece: readonly number[], sight: Sight, people: Float32Array): boolean {
  let [person, ground] = [0, 0];
  for (const at of piece) {
    for (const neighbour of neighboursOf(at, sight)) {
      if (sight.found[neighbour] > 0) continue;
      if (people[neighbour] > 0.2) person++;
      else ground++;
    }
  }
  return ground <= person / 2;
}

/** Right beside people, sky may only show through. What else looks like it there is ground, if the decoder says so. */
export function keepGround(sight: Sight, people: Float32Array, beside: Float32Array) {
  const { found, odds, rest } = sight;
  const isDoubtful = (at: number) => found[at] > 0 && odds[at] < SURE.rest && beside[at] > 0;
  for (const piece of regionsOf(isDoubtful, sight))
    if (!isAmidPeople(piece, sight, people)) for (const at of piece) found[at] = NO_SKY;

  for (const piece of regionsOf((at) => found[at] > 0, sight)) {
    if (piece.length > SMALL * found.length || piece.some((at) => odds[at] > SURE.sky)) continue;
    const isAmidLeaves = piece.reduce((sum, at) => sum + rest.near[at], 0) > AMID * piece.length;
    if (!isAmidLeaves && !isAmidPeople(piece, sight, people)) for (const at of piece) found[at] = NO_SKY;
  }
}

/** Of the light around them, what clouds have at least. Birds have less. */
const CLOUD = 0.45;

/** Dark clouds: within the sky, and not surely something else. */
export function fillClouds(sight: Sight) {
  const { colours, sky, found, odds } = sight;
  for (const hole of regionsOf((at) => found[at] <= 1, sight)) {
    const mean = (of: (at: number) => number) => hole.reduce((sum, at) => sum + of(at), 0) / hole.length;
    const isOpen = hole.some((at) => neighboursOf(at, sight).length < 4);
    const isLit = !isOpen && mean((at) => colours[0][at]) > CLOUD * mean((at) => sky.means[0][at]);
    const least = isOpen ? 6 : isLit ? -1.5 : 3;
    if (mean((at) => odds[at]) > least) for (const at of hole) found[at] = SKY;
  }
}
