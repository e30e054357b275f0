interface Shared {
  observer: IntersectionObserver;
  listeners: Map<Element, (isNear: boolean) => void>;
}

/** One observer serves all cells of a scrolling area. */
const observers = new Map<Element | null, Map<string, Shared>>();

/** Tells whether the box is in the visible part of its scrolling area or within the margin around it. */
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
  const observer = new IntersectionObserver(
    (entries) => entries.forEach(({ target, isIntersecting }) => listeners.get(target)?.(isIntersecting)),
    { root, rootMargin, threshold: 0.01 },
  );
  return { observer, listeners };
}

/** Null: the window. */
function scrollingAreaOf(box: Element): Element | null {
  for (let area = box.parentElement; area && area !== document.body; area = area.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(area);
    if (/auto|scroll/.test(overflowX + overflowY)) return area;
  }
  return null;
}
