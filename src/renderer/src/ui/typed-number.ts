/**
 * Reads a number as people type and paste it: with thousands commas, a percent sign, a typographic minus, or the
 * full-width signs of a Chinese input method. `undefined` when it isn't one number; an empty text counts as 0.
 */
export function parseTypedNumber(text: string): number | undefined {
  const plain = text
    .normalize('NFKC')
    .replace(/[,%]/g, '')
    .replace(/[\u2212\u2013]/g, '-')
    .replace('。', '.')
    .trim();
  if (plain === '') return 0;
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain)) return undefined;
  const number = Number(plain);
  return Number.isFinite(number) ? number : undefined;
}
