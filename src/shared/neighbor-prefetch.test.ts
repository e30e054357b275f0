/*
 * Runs both functions over one list of four photos, the third of them missing.
 */
import { expect, test } from 'vitest';
import { neighborPrefetchDirection, pickAdjacentNeighbor, type NeighborDirection } from './neighbor-prefetch';

const photos = [{ id: 'a' }, { id: 'b' }, { id: 'c', missing: true }, { id: 'd' }];

// From b the missing c is skipped; d is last, so the step turns back to b.
test.each<[string, NeighborDirection, string | undefined]>([
  ['a', 'next', 'b'],
  ['b', 'next', 'd'],
  ['d', 'next', 'b'],
  ['a', 'prev', 'b'],
  ['c', 'next', undefined],
  ['x', 'next', undefined],
])('beside %s, going %s, lies %s', (current, prefer, neighbor) => {
  expect(pickAdjacentNeighbor(photos, current, prefer)?.id).toBe(neighbor);
});

// Missing photos still count for the direction: c lies after a, so the way is next.
test.each<[string | null, string, NeighborDirection, NeighborDirection]>([
  ['a', 'c', 'prev', 'next'],
  ['b', 'a', 'next', 'prev'],
  ['b', 'b', 'prev', 'prev'],
  [null, 'b', 'prev', 'prev'],
])('from %s to %s after %s goes %s', (left, selected, previous, direction) => {
  expect(neighborPrefetchDirection(photos, left, selected, previous)).toBe(direction);
});
