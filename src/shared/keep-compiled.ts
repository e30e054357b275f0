const kept = new Set<unknown>();

/**
 * For a function that goes over many pixels. The build writes a function that is called in one place into that place, where
 * each call makes it anew; its loops would be compiled anew as well, in the middle of a drag.
 */
export function keepCompiled<Loop>(loop: Loop): Loop {
  kept.add(loop);
  return loop;
}
