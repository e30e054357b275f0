import { randomInt } from 'node:crypto';

/** Without those that are easily mistaken for one another. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

/** For people to read out and type. */
export const readableCode = (length: number) =>
  Array.from({ length }, () => LETTERS[randomInt(LETTERS.length)]).join('');

const TRIES_AT_ONCE = 5;
const NEXT_TRY_MS = 60_000;

/** Of codes that anybody may try: a few wrong ones for each thing that they open, then one a minute. */
export function createCodeTries(ticks: () => number) {
  /** When the wrong tries are made up for. */
  const settled = new Map<string, number>();
  const owed = (opened: string) => Math.max((settled.get(opened) ?? 0) - ticks(), 0);
  return {
    mayGoOn: (opened: string) => owed(opened) <= (TRIES_AT_ONCE - 1) * NEXT_TRY_MS,
    countWrong: (opened: string) => void settled.set(opened, ticks() + owed(opened) + NEXT_TRY_MS),
  };
}

/** As people type or paste it: in small or full-width letters, spaced out, or with the words around it. */
export const typedCode = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[^a-z0-9]/gi, '')
    .toUpperCase();
