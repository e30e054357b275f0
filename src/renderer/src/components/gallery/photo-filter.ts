import type { CloudPhotoState, PhotoMetaItem } from '#shared/cloud-link-types';
import type { LibraryPhoto, PhotoColorLabel, PhotoMarks } from '#shared/library-types';

export interface GalleryFilter {
  /** 0 lets every rating through. */
  minRating: number;
  flag: 'all' | 'pick' | 'reject';
  color: 'all' | Exclude<PhotoColorLabel, 'none'>;
  /** The photos of the bucket chosen in the culling panel. */
  bucket: { id: string; photoIds: ReadonlySet<string> } | null;
  cloudState: 'all' | CloudPhotoState;
  serverMark: 'all' | 'visible' | 'rejected' | 'hidden';
}

export const NO_FILTER: Readonly<GalleryFilter> = {
  minRating: 0,
  flag: 'all',
  color: 'all',
  bucket: null,
  cloudState: 'all',
  serverMark: 'all',
};

/** What the filters ask of a photo. */
export interface PhotoFacts {
  marks: (photo: LibraryPhoto) => PhotoMarks;
  /** Of a cloud album's photos only: for others the two last filters have no meaning. */
  cloud?: {
    state: (photo: LibraryPhoto) => CloudPhotoState | undefined;
    item: (photo: LibraryPhoto) => PhotoMetaItem | undefined;
  };
}

const isAll = (filter: GalleryFilter, names: readonly (keyof GalleryFilter)[]) =>
  names.every((name) => filter[name] === NO_FILTER[name]);

export function isFiltered(filter: GalleryFilter, isCloud: boolean): boolean {
  return (
    !isAll(filter, ['minRating', 'flag', 'color', 'bucket']) ||
    (isCloud && !isAll(filter, ['cloudState', 'serverMark']))
  );
}

export function filterPhotos(
  photos: readonly LibraryPhoto[],
  filter: GalleryFilter,
  { marks, cloud }: PhotoFacts,
): readonly LibraryPhoto[] {
  const { minRating, flag, color, bucket, cloudState, serverMark } = filter;
  const tests: ((photo: LibraryPhoto) => boolean)[] = [];
  // Marks are read only where they count: else each star would sift the whole list again.
  if (!isAll(filter, ['minRating', 'flag', 'color'])) {
    tests.push((photo) => {
      const has = marks(photo);
      return (
        has.rating >= minRating &&
        (flag === 'all' || has.flag === flag) &&
        (color === 'all' || has.colorLabel === color)
      );
    });
  }
  if (bucket) tests.push(({ id }) => bucket.photoIds.has(id));
  if (cloud) {
    // What is still in the cloud has no picture here that could be shown.
    if (cloudState === 'cloudPending') return [];
    if (cloudState !== 'all') tests.push((photo) => cloud.state(photo) === cloudState);
    tests.push((photo) => {
      const { rejected = false, hidden = false } = cloud.item(photo) ?? {};
      if (serverMark === 'rejected') return rejected;
      if (serverMark === 'hidden') return hidden;
      return !hidden && !(rejected && serverMark === 'visible');
    });
  }
  return tests.length > 0 ? photos.filter((photo) => tests.every((passes) => passes(photo))) : photos;
}
