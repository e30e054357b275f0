import type { LibraryPhoto } from '#shared/library-types';
import {
  neighborPrefetchDirection,
  pickAdjacentNeighbor,
  type NeighborDirection,
} from '#shared/neighbor-prefetch';
import { logPhotoSwitchTrace } from '#shared/photo-switch-trace';
import { rawDecodeOptions } from '#shared/raw-decode-options';
import { useLibraryStore } from '../library';
import { sameNavigation } from './counters';
import { loadPhotoEdit } from './photo-edit-cache';

let direction: NeighborDirection = 'next';

/** Follows which way the user goes through the photos. */
export function noteMove(fromId: string | undefined, toId: string) {
  direction = neighborPrefetchDirection(useLibraryStore().sortedPhotos, fromId, toId, direction);
}

/** Decodes the photo that is probably opened next. */
export async function scheduleNeighborDecodePrefetch(photo: LibraryPhoto, longEdge: number) {
  const neighbor = pickAdjacentNeighbor(useLibraryStore().sortedPhotos, photo.id, direction);
  if (!neighbor || !api.editor.prefetchDecodedPreview) return;
  const current = sameNavigation();
  const edit = await loadPhotoEdit(neighbor.id, neighbor.path);
  if (!current()) return;
  logPhotoSwitchTrace('prefetch-neighbor', { photoId: neighbor.id, from: photo.id });
  try {
    await api.editor.prefetchDecodedPreview(neighbor.path, longEdge, rawDecodeOptions(edit));
  } catch (failure) {
    console.warn('[editor] prefetchDecodedPreview failed:', failure);
  }
}
