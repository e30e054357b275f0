import { expect, test } from 'vitest';
import { extensionForImageKind, extToImageKind, sniffImageKindFromBytes } from './image-sniff';

test.each([
  ['/a/b.PNG', 'png', [0xff, 0xd8, 0xff, 0xe0], 'jpg', '.jpg'],
  ['c.jpeg', 'jpg', [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a], 'png', '.png'],
  ['c.d/png', undefined, [0xff, 0xd8], undefined, undefined],
])('%s is called a %s and holds %j: a %s', (path, called, bytes, held, suffix) => {
  expect(extToImageKind(path)).toBe(called);
  const kind = sniffImageKindFromBytes(Uint8Array.from(bytes));
  expect(kind).toBe(held);
  expect(kind && extensionForImageKind(kind)).toBe(suffix);
});
