export type NeighborDirection = 'next' | 'prev';

interface ListedPhoto {
  id: string;
  /** The file has vanished. */
  missing?: boolean;
}

/** Which way the user moves through the list; the previous way when a switch does not tell. */
export function neighborPrefetchDirection(
  photos: readonly ListedPhoto[],
  leftId: string | null | undefined,
  selectedId: string,
  previous: NeighborDirection = 'next',
): NeighborDirection {
  const from = photos.findIndex((photo) => photo.id === leftId);
  const to = photos.findIndex((photo) => photo.id === selectedId);
  if (from < 0 || to < 0 || from === to) return previous;
  return to > from ? 'next' : 'prev';
}

/** The photo to decode ahead: the next in that direction, at the list's end the one on the other side. */
export function pickAdjacentNeighbor<Photo extends ListedPhoto>(
  photos: readonly Photo[],
  currentId: string,
  prefer: NeighborDirection = 'next',
): Photo | null {
  const usable = photos.filter((photo) => !photo.missing);
  const at = usable.findIndex((photo) => photo.id === currentId);
  if (at < 0) return null;
  const step = prefer === 'next' ? 1 : -1;
  return usable[at + step] ?? usable[at - step] ?? null;
}
