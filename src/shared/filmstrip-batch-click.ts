export interface FilmstripBatchClick {
  photoId: string;
  shiftKey: boolean;
  toggleKey: boolean;
  /** From which photo a range runs: none before the first click. */
  anchorId: string | null;
}

/** What a click on a photo does, in the film strip and in the gallery alike. */
export type FilmstripBatchClickPlan = { nextAnchorId: string } & (
  { type: 'open' | 'toggle' | 'start-range'; id: string } | { type: 'range'; fromId: string; toId: string }
);

/** Shift outweighs the toggle key. The caller keeps `nextAnchorId` for its next click. */
export function planFilmstripBatchClick(click: FilmstripBatchClick): FilmstripBatchClickPlan {
  const { photoId: id, shiftKey, toggleKey, anchorId } = click;
  if (shiftKey && anchorId && anchorId !== id) {
    return { type: 'range', fromId: anchorId, toId: id, nextAnchorId: anchorId };
  }
  return { type: shiftKey ? 'start-range' : toggleKey ? 'toggle' : 'open', id, nextAnchorId: id };
}

interface PointerModifiers {
  shiftKey?: boolean;
  ctrlKey?: boolean;
  metaKey?: boolean;
  getModifierState?(key: string): boolean;
}

/** Some pointer events leave the flags out while the key is held; asking for its state finds it. */
export function modifiersFromPointer(
  event: PointerModifiers,
): Pick<FilmstripBatchClick, 'shiftKey' | 'toggleKey'> {
  const held = (key: string) => event.getModifierState?.(key) ?? false;
  return {
    shiftKey: Boolean(event.shiftKey) || held('Shift'),
    toggleKey: Boolean(event.metaKey || event.ctrlKey) || held('Control'),
  };
}
