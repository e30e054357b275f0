import { expect, test } from 'vitest';
import { parseTypedNumber } from './typed-number';

test.each([
  ['50%', 50],
  ['1,000', 1000],
  [' -0.5 ', -0.5],
  ['１２．５', 12.5],
  ['.5', 0.5],
  ['\u221212', -12],
  ['－１。５％', -1.5],
  ['1e3', 1000],
  ['', 0],
  ['abc', undefined],
  ['1 2', undefined],
  ['0x10', undefined],
  ['1e999', undefined],
  ['--1', undefined],
])('%j reads as %j', (text, number) => {
  expect(parseTypedNumber(text)).toBe(number);
});
