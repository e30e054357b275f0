import {
  DEFAULT_PHOTO_MARKS,
  type LibraryPhoto,
  type PhotoColorLabel,
  type PhotoFlag,
  type PhotoMarks,
} from '#shared/library-types';
import { compareNames } from '#shared/photo-files';

export type PhotoSortKey = 'manual' | 'name' | 'rating' | 'flag' | 'color' | 'marks';

export const FLAG_WEIGHT: Record<PhotoFlag, number> = { pick: 2, none: 1, reject: 0 };
export const COLOR_WEIGHT: Record<PhotoColorLabel, number> = {
  red: 5,
  yellow: 4,
  green: 3,
  blue: 2,
  purple: 1,
  none: 0,
};

/** Ordering by it is ordering by rating, then flag, then color. */
export function photoMarksWeight({ rating, flag, colorLabel }: PhotoMarks): number {
  return rating * 100 + FLAG_WEIGHT[flag] * 10 + COLOR_WEIGHT[colorLabel];
}

const weights: Partial<Record<PhotoSortKey, (marks: PhotoMarks) => number>> = {
  rating: ({ rating }) => rating,
  flag: ({ flag }) => FLAG_WEIGHT[flag],
  color: ({ colorLabel }) => COLOR_WEIGHT[colorLabel],
  marks: photoMarksWeight,
};

export function comparePhotosBySort(
  a: LibraryPhoto,
  b: LibraryPhoto,
  key: PhotoSortKey,
  marksOf: (photo: LibraryPhoto) => PhotoMarks,
): number {
  const weight = weights[key];
  return (weight && weight(marksOf(b)) - weight(marksOf(a))) || compareNames(a.name, b.name);
}

/** Of photos in name order, which those that weigh the same keep: names are slow to compare. */
export function sortByMarks(
  photos: readonly LibraryPhoto[],
  key: PhotoSortKey,
  readMarks: () => Readonly<Record<string, PhotoMarks>>,
): readonly LibraryPhoto[] {
  const weight = weights[key];
  // Without a look at the marks: else each star would have every list sifted again.
  if (!weight) return photos;
  const marks = readMarks();
  const byWeight = new Map<number, LibraryPhoto[]>();
  for (const photo of photos) {
    const group = weight(marks[photo.id] ?? DEFAULT_PHOTO_MARKS);
    if (!byWeight.get(group)?.push(photo)) byWeight.set(group, [photo]);
  }
  return [...byWeight].sort(([a], [b]) => b - a).flatMap(([, group]) => group);
}
