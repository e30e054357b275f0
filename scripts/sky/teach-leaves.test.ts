import { expect, test } from 'vitest';
import { NUMBERS } from '../../src/main/editor/sky/sky-cells';
import { createChance } from './teach';
import { teachLeaves } from './teach-leaves';

test('leaves are told by the numbers that differ there, however few of them were shown', () => {
  const chance = createChance(5);
  const draw = (isLeaves: boolean, count: number) => {
    const numbers = Float32Array.from({ length: count * NUMBERS }, () => 0.2 * (chance() - 0.5));
    for (let i = 0; i < count; i++) numbers[i * NUMBERS + 7] += isLeaves ? 0.2 : -0.2;
    return { numbers, isLeaves, weight: 1 };
  };
  const { weights, bias } = teachLeaves([draw(true, 60), draw(false, 600)]);
  const isRight = ({ numbers, isLeaves }: ReturnType<typeof draw>) =>
    weights.reduce((sum, weight, k) => sum + weight * numbers[k], bias) > 0 === isLeaves;
  const others = Array.from({ length: 100 }, (_, i) => draw(i % 2 === 0, 1));
  expect(others.filter(isRight).length).toBeGreaterThan(97);
});
