// Only callers from outside the application use this module.

/** Further animation frames to wait for while the stage has no size yet. */
export const extraLayoutRafCount = (stageWidth: number, stageHeight: number): number =>
  stageWidth > 0 && stageHeight > 0 ? 0 : 2;

export const officialPaintsForSchedule = (stageWidth: number, stageHeight: number): number =>
  1 + extraLayoutRafCount(stageWidth, stageHeight);
