/**
 * Reads a number as people type it: with thousands commas, a percent sign, or the full-width digits that a
 * Chinese input method leaves behind. `undefined` when it isn't one number; an empty text counts as 0.
 */
export function parseTypedNumber(text: string): number | undefined {
  const plain = text.normalize('NFKC').replace(/[,%]/g, '').trim();
  if (plain === '') return 0;
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain)) return undefined;
  const number = Number(plain);
  return Number.isFinite(number) ? number : undefined;
}
