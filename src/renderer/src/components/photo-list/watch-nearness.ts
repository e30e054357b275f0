interface Shared {
  observer: IntersectionObserver;
  listeners: Map<Element, (isNear: boolean) => void>;
  /** Came near in a rush, and were not told so yet. */
  rushing: Set<Element>;
}

/** Pixels in a millisecond. Beyond it nobody sees the single photo. */
const RUSH = 4;
const RUSH_END_MS = 80;
/** After a rush the images of a whole screen begin to load: so many with each frame. */
const LOADS_PER_FRAME = 8;
const FRAME_MS = 16;

/** One observer serves all cells of a scrolling area. */
const observers = new Map<Element | null, Map<string, Shared>>();

/**
 * Tells whether the box is in the visible part of its scrolling area or within the margin around it. Boxes
 * that only rush past are never called near: their photos would be asked for and dropped by the hundred.
 * The area says of itself that it is one, with `data-photo-scroller`: to ask each box for the styles around
 * it would cost a layout with each new row.
 */
export function watchNearness(box: Element, margin: string, listener: (isNear: boolean) => void): () => void {
  const root = box.closest('[data-photo-scroller]');
  const byMargin = observers.get(root) ?? new Map<string, Shared>();
  observers.set(root, byMargin);
  const shared = byMargin.get(margin) ?? createShared(root, margin);
  byMargin.set(margin, shared);
  shared.listeners.set(box, listener);
  shared.observer.observe(box);
  return () => {
    shared.listeners.delete(box);
    shared.rushing.delete(box);
    shared.observer.unobserve(box);
    if (shared.listeners.size > 0) return;
    shared.observer.disconnect();
    byMargin.delete(margin);
    if (byMargin.size === 0) observers.delete(root);
  };
}

function createShared(root: Element | null, rootMargin: string): Shared {
  const listeners: Shared['listeners'] = new Map();
  const rushing = new Set<Element>();
  let last = { at: 0, place: placeOf(root) };
  let rushEnd: ReturnType<typeof setTimeout> | undefined;

  function callWaiting() {
    for (const target of [...rushing].slice(0, LOADS_PER_FRAME)) {
      rushing.delete(target);
      listeners.get(target)?.(true);
    }
    if (rushing.size > 0) rushEnd = setTimeout(callWaiting, FRAME_MS);
  }

  const observer = new IntersectionObserver(
    (entries) => {
      const now = { at: performance.now(), place: placeOf(root) };
      const isRush = Math.abs(now.place - last.place) > RUSH * (now.at - last.at);
      last = now;
      for (const { target, isIntersecting } of entries) {
        if (isIntersecting && isRush) rushing.add(target);
        else {
          rushing.delete(target);
          listeners.get(target)?.(isIntersecting);
        }
      }
      if (rushing.size === 0) return;
      clearTimeout(rushEnd);
      rushEnd = setTimeout(callWaiting, RUSH_END_MS);
    },
    { root, rootMargin, threshold: 0.01 },
  );
  return { observer, listeners, rushing };
}

const placeOf = (root: Element | null) => (root ? root.scrollTop + root.scrollLeft : scrollY);
