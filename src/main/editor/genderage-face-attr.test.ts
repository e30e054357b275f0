import { expect, test } from 'vitest';
import { CHILD_AGE_THRESHOLD, mapGenderAgeToGroup, predictGroupFromFc1 } from './genderage-face-attr';

test.each([
  [1.2, -0.3, 0.28, 'female'],
  [-0.4, 0.9, 0.35, 'male'],
  [-1, 2, 0.08, 'child'],
  [2, -1, (CHILD_AGE_THRESHOLD - 1) / 100, 'child'],
  [1, 0, CHILD_AGE_THRESHOLD / 100, 'female'],
])('%f, %f and an age of %f make "%s"', (female, male, age, group) => {
  expect(mapGenderAgeToGroup(female, male, age)).toBe(group);
});

test('the three numbers of a face tell gender and age as well', () => {
  expect(predictGroupFromFc1([0.5, -0.2, 0.27])).toEqual({ group: 'female', gender: 0, age: 27 });
});
