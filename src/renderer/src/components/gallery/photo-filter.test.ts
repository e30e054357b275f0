/*
 * Runs the gallery filter over four photos, a to d, once with local marks only and once with cloud
 * facts added. Each table row changes some fields of the neutral filter and names the ids that
 * must remain, in order.
 */
import { expect, test } from 'vitest';
import type { PhotoMetaItem } from '#shared/cloud-link-types';
import { DEFAULT_PHOTO_MARKS, type LibraryPhoto, type PhotoMarks } from '#shared/library-types';
import { filterPhotos, NO_FILTER, type GalleryFilter, type PhotoFacts } from './photo-filter';

const photos = [...'abcd'].map((id) => ({ id, path: `/${id}.jpg`, name: `${id}.jpg` }) as LibraryPhoto);
const marks: Record<string, Partial<PhotoMarks>> = {
  a: { rating: 3, flag: 'pick' },
  b: { rating: 4, colorLabel: 'red' },
  c: { flag: 'reject' },
};
const items: Record<string, Partial<PhotoMetaItem>> = { a: { hidden: true }, b: { rejected: true } };
/**
 * Without a `cloud` part the two cloud filters must have no effect, which one row below checks
 * with both of them set.
 */
const local: PhotoFacts = { marks: ({ id }) => ({ ...DEFAULT_PHOTO_MARKS, ...marks[id] }) };
const cloud: PhotoFacts = {
  ...local,
  cloud: {
    state: ({ id }) => (id === 'd' ? 'uploaded' : 'localPending'),
    item: ({ id }) => items[id] as PhotoMetaItem | undefined,
  },
};

// Photo a is hidden on the server, so even the neutral filter drops it from the cloud rows.
// Rejected b stays under `all` and goes only under `visible`.
test.each<[Partial<GalleryFilter>, PhotoFacts, string]>([
  [{}, local, 'abcd'],
  [{ minRating: 3 }, local, 'ab'],
  [{ minRating: 3, flagFilter: 'pick' }, local, 'a'],
  [{ colorFilter: 'red' }, local, 'b'],
  [{ flagFilter: 'reject' }, local, 'c'],
  [{ cullingBucketIds: new Set('bd') }, local, 'bd'],
  [{ cullingBucketIds: new Set() }, local, ''],
  [{ cloudStatusFilter: 'uploaded', metaMarkFilter: 'hidden' }, local, 'abcd'],
  [{}, cloud, 'bcd'],
  [{ metaMarkFilter: 'visible' }, cloud, 'cd'],
  [{ metaMarkFilter: 'hidden' }, cloud, 'a'],
  [{ metaMarkFilter: 'rejected' }, cloud, 'b'],
  [{ cloudStatusFilter: 'uploaded' }, cloud, 'd'],
  [{ cloudStatusFilter: 'cloudPending' }, cloud, ''],
])('the filter %j', (filter, facts, ids) => {
  const shown = filterPhotos(photos, { ...NO_FILTER, ...filter }, facts);
  expect(shown.map(({ id }) => id).join('')).toBe(ids);
});
