import type { PhotoColorLabel } from '#shared/library-types';

/** Brighter than in the film strip: here they are thin frames round whole photos. */
export const COLOR_HEX: Partial<Record<PhotoColorLabel, string>> = {
  red: '#e5484d',
  yellow: '#f5c518',
  green: '#3dd598',
  blue: '#4da3ff',
  purple: '#b18cff',
};
