interface Shared {
  observer: IntersectionObserver;
  listeners: Map<Element, (isNear: boolean) => void>;
}

/** Pixels in a millisecond. Beyond it nobody sees the single photo. */
const RUSH = 4;
const RUSH_END_MS = 80;

/** One observer serves all cells of a scrolling area. */
const observers = new Map<Element | null, Map<string, Shared>>();

/**
 * Tells whether the box is in the visible part of its scrolling area or within the margin around it. Boxes
 * that only rush past are never called near: their photos would be asked for and dropped by the hundred.
 */
export function watchNearness(box: Element, margin: string, listener: (isNear: boolean) => void): () => void {
  const root = scrollingAreaOf(box);
  const byMargin = observers.get(root) ?? new Map<string, Shared>();
  observers.set(root, byMargin);
  const shared = byMargin.get(margin) ?? createShared(root, margin);
  byMargin.set(margin, shared);
  shared.listeners.set(box, listener);
  shared.observer.observe(box);
  return () => {
    shared.listeners.delete(box);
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
      rushEnd = setTimeout(() => {
        for (const target of rushing) listeners.get(target)?.(true);
        rushing.clear();
      }, RUSH_END_MS);
    },
    { root, rootMargin, threshold: 0.01 },
  );
  return { observer, listeners };
}

const placeOf = (root: Element | null) => (root ? root.scrollTop + root.scrollLeft : scrollY);

/** Null: the window. */
function scrollingAreaOf(box: Element): Element | null {
  for (let area = box.parentElement; area && area !== document.body; area = area.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(area);
    if (/auto|scroll/.test(overflowX + overflowY)) return area;
  }
  return null;
}
