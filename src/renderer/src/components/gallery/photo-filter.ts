import type { CloudPhotoState, PhotoMetaItem } from '#shared/cloud-link-types';
import type { LibraryPhoto, PhotoColorLabel, PhotoMarks } from '#shared/library-types';

export interface GalleryFilter {
  /** 0 lets every rating through. */
  minRating: number;
  flagFilter: 'all' | 'pick' | 'reject';
  colorFilter: 'all' | Exclude<PhotoColorLabel, 'none'>;
  /** The photos of the bucket chosen in the culling panel. */
  cullingBucketIds: ReadonlySet<string> | null;
  cloudStatusFilter: 'all' | CloudPhotoState;
  metaMarkFilter: 'all' | 'visible' | 'rejected' | 'hidden';
}

export const NO_FILTER: Readonly<GalleryFilter> = {
  minRating: 0,
  flagFilter: 'all',
  colorFilter: 'all',
  cullingBucketIds: null,
  cloudStatusFilter: 'all',
  metaMarkFilter: 'all',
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

export function hasActiveFilter(filter: GalleryFilter, isCloud: boolean): boolean {
  return (
    !isAll(filter, ['minRating', 'flagFilter', 'colorFilter', 'cullingBucketIds']) ||
    (isCloud && !isAll(filter, ['cloudStatusFilter', 'metaMarkFilter']))
  );
}

export function filterPhotos(
  photos: readonly LibraryPhoto[],
  filter: GalleryFilter,
  { marks, cloud }: PhotoFacts,
): readonly LibraryPhoto[] {
  const { minRating, flagFilter, colorFilter, cullingBucketIds, cloudStatusFilter, metaMarkFilter } = filter;
  const tests: ((photo: LibraryPhoto) => boolean)[] = [];
  // Marks are read only where they count: else each star would sift the whole list again.
  if (!isAll(filter, ['minRating', 'flagFilter', 'colorFilter'])) {
    tests.push((photo) => {
      const has = marks(photo);
      return (
        has.rating >= minRating &&
        (flagFilter === 'all' || has.flag === flagFilter) &&
        (colorFilter === 'all' || has.colorLabel === colorFilter)
      );
    });
  }
  if (cullingBucketIds) tests.push(({ id }) => cullingBucketIds.has(id));
  if (cloud) {
    // What is still in the cloud has no picture here that could be shown.
    if (cloudStatusFilter === 'cloudPending') return [];
    if (cloudStatusFilter !== 'all') tests.push((photo) => cloud.state(photo) === cloudStatusFilter);
    tests.push((photo) => {
      const { rejected = false, hidden = false } = cloud.item(photo) ?? {};
      if (metaMarkFilter === 'rejected') return rejected;
      if (metaMarkFilter === 'hidden') return hidden;
      return !hidden && !(rejected && metaMarkFilter === 'visible');
    });
  }
  return tests.length > 0 ? photos.filter((photo) => tests.every((passes) => passes(photo))) : photos;
}
