import { NUMBERS } from '../../src/main/editor/sky/sky-cells';
import type { LeafKnowledge } from '../../src/main/editor/sky/sky-leaves';

/** What the encoder tells of some cells, one after the other, all of which show leaves, or none of which does. */
export interface Cells {
  numbers: Float32Array;
  isLeaves: boolean;
  /** What they count together. */
  weight: number;
}

const STEPS = 9;
/** Large numbers are no knowledge. */
const CAUTION = 1e-4;

/** The weights that tell leaves from all else with the least doubt: each step goes to where the loss would be least. */
export function teachLeaves(samples: readonly Cells[]): LeafKnowledge {
  const size = NUMBERS + 1;
  const learnt = new Float64Array(size);
  const total = [true, false].map((isLeaves) =>
    samples.reduce((sum, { weight, ...cells }) => sum + (cells.isLeaves === isLeaves ? weight : 0), 0),
  );
  for (let step = 0; step < STEPS; step++) {
    const slope = learnt.map((value, i) => (i < NUMBERS ? CAUTION * value : 0));
    const bend = Array.from({ length: size }, (_, i) => {
      const row = new Float64Array(size);
      row[i] = i < NUMBERS ? CAUTION : 1e-9;
      return row;
    });
    for (const { numbers, isLeaves, weight } of samples) {
      const share = (weight / total[isLeaves ? 0 : 1] / 2) * (NUMBERS / numbers.length);
      for (let start = 0; start < numbers.length; start += NUMBERS) {
        const cell = Float64Array.from({ length: size }, (_, i) => (i < NUMBERS ? numbers[start + i] : 1));
        const odds = cell.reduce((sum, value, i) => sum + value * learnt[i], 0);
        const likely = 1 / (1 + Math.exp(-odds));
        const [wrong, doubt] = [share * (likely - Number(isLeaves)), share * likely * (1 - likely)];
        for (let i = 0; i < size; i++) {
          slope[i] += wrong * cell[i];
          const [row, value] = [bend[i], doubt * cell[i]];
          for (let j = 0; j <= i; j++) row[j] += value * cell[j];
        }
      }
    }
    solve(bend, slope).forEach((value, i) => (learnt[i] -= value));
  }
  const rounded = Array.from(learnt, (value) => Number(value.toPrecision(3)));
  return { weights: rounded.slice(0, NUMBERS), bias: rounded[NUMBERS] };
}

/** What the symmetrical matrix, of which the lower half is given, makes these values of; it is used up. */
function solve(matrix: Float64Array[], values: Float64Array): Float64Array {
  const result = values.slice();
  for (let i = 0; i < result.length; i++) {
    for (let j = 0; j <= i; j++) {
      let sum = matrix[i][j];
      for (let k = 0; k < j; k++) sum -= matrix[i][k] * matrix[j][k];
      matrix[i][j] = i === j ? Math.sqrt(sum) : sum / matrix[j][j];
    }
    for (let k = 0; k < i; k++) result[i] -= matrix[i][k] * result[k];
    result[i] /= matrix[i][i];
  }
  for (let i = result.length - 1; i >= 0; i--) {
    for (let k = i + 1; k < result.length; k++) result[i] -= matrix[k][i] * result[k];
    result[i] /= matrix[i][i];
  }
  return result;
}
