import { expect, test } from 'vitest';
import { createChance } from '../../../../scripts/sky/teach';
import { SAM_CANVAS } from '../mobile-sam-engine';
import knowledge from './sky-cells.json';
import { CELLS, NUMBERS, skyOdds } from './sky-cells';

test('what is behind somebody is judged as if nobody stood there', () => {
  const chance = createChance(5);
  const landscape = Float32Array.from({ length: NUMBERS * CELLS ** 2 }, () => 0.4 * (chance() - 0.5));
  const isPerson = (at: number) => at % CELLS > CELLS / 2;
  const portrait = landscape.map((value, at) => (isPerson(at) ? 2 * (chance() - 0.5) : value));
  const person = {
    data: Float32Array.from({ length: CELLS ** 2 }, (_, at) => Number(isPerson(at))),
    width: CELLS,
    height: CELLS,
  };
  const letterbox = { newW: SAM_CANVAS, newH: SAM_CANVAS, scale: 1, origW: SAM_CANVAS, origH: SAM_CANVAS };
  const oddsOf = (embeddings: Float32Array, people = person) =>
    skyOdds({ embeddings, embeddingDims: [], letterbox, faces: [] }, knowledge, people).data;
  const expected = oddsOf(landscape);
  const mostOff = (odds: Float32Array) =>
    Math.max(...odds.map((value, at) => (isPerson(at) ? 0 : Math.abs(value - expected[at]))));
  const nobody = { ...person, data: new Float32Array(CELLS ** 2) };
  expect(mostOff(oddsOf(portrait))).toBeLessThan(0.3);
  expect(mostOff(oddsOf(portrait, nobody))).toBeGreaterThan(1);
});
