/** What the grade of a pixel reads: the pixel, its surroundings, or the whole picture (not on tiles). */
export type InspectGradeKind = 'pixel' | 'spatial-color' | 'full-frame';
