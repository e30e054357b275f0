import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { scripts } from '../package.json';

test('the README tells each npm command, and no other', () => {
  const readme = readFileSync('scripts/README.md', 'utf8');
  const told = [...readme.matchAll(/^\| `npm (?:run )?([\w:-]+)/gm)].map(([, name]) => name);
  expect(told.sort()).toEqual(Object.keys(scripts).sort());
});
