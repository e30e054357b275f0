import { randomInt } from 'node:crypto';

/** Without those that are easily mistaken for one another. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

/** For people to read out and type. */
export const readableCode = (length: number) =>
  Array.from({ length }, () => LETTERS[randomInt(LETTERS.length)]).join('');

/** As people type or paste it: in small or full-width letters, spaced out, or with the words around it. */
export const typedCode = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[^a-z0-9]/gi, '')
    .toUpperCase();
