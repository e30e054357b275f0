import type { LibraryPhoto, PhotoColorLabel, PhotoFlag, PhotoMarks } from '#shared/library-types';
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
