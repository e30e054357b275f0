import type { Point } from '#shared/rect';

const ARROWS: Record<string, Point> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** Which way a key moves things, in steps: ten with Shift. Null for other keys, and with those of shortcuts. */
export function arrowSteps({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): Point | null {
  const arrow = ARROWS[key];
  if (!arrow || ctrlKey || metaKey || altKey) return null;
  const steps = shiftKey ? 10 : 1;
  return { x: arrow.x * steps, y: arrow.y * steps };
}
