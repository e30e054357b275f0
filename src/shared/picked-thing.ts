/** A burst's frames differ less, a lapel pin and whoever stands in its place much more. */
const SAME_SIZE = 4;

/** How much of the photo a mask covers, from 0 to 1. `full` is the value of a pixel that lies wholly in it. */
export function maskShare(pixels: ArrayLike<number>, full: number): number {
  let covered = 0;
  for (let i = 0; i < pixels.length; i++) if (pixels[i] > full / 2) covered++;
  return covered / Math.max(1, pixels.length);
}

/**
 * A picked thing is known by the points on it. In another photo that gets the edit, they may lie on something else: a
 * thing of quite another size is not the one that was picked. Older picks don't tell theirs.
 */
export const isPickedThing = (share: number, picked: number | undefined): boolean =>
  !picked || (share < picked * SAME_SIZE && share > picked / SAME_SIZE);
