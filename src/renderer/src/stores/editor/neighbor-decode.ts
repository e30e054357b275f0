import { until } from '@vueuse/core';
import { DEFAULT_PREVIEW_LONG_EDGE } from '#shared/editor-types';
import type { LibraryPhoto } from '#shared/library-types';
import {
  neighborPrefetchDirection,
  pickAdjacentNeighbor,
  type NeighborDirection,
} from '#shared/neighbor-prefetch';
import { logPhotoSwitchTrace } from '#shared/photo-switch-trace';
import { rawDecodeOptions } from '#shared/raw-decode-options';
import { neededFindings } from '#shared/stages';
import { handIsStill } from '../../lib/busy-hand';
import { useLibraryStore } from '../library';
import { sameNavigation } from './counters';
import { loadPhotoEdit } from './photo-edit-cache';
import { isResting, state } from './state';

let direction: NeighborDirection = 'next';

/** Follows which way the user goes through the photos. */
export function noteMove(fromId: string | undefined, toId: string) {
  direction = neighborPrefetchDirection(useLibraryStore().sortedPhotos, fromId, toId, direction);
}

/** As large as photos are opened at present. */
let openingLongEdge = DEFAULT_PREVIEW_LONG_EDGE;

/** Decodes the photo that is probably opened next. */
export async function scheduleNeighborDecodePrefetch(photo: LibraryPhoto, longEdge: number) {
  openingLongEdge = longEdge;
  const neighbor = pickAdjacentNeighbor(useLibraryStore().sortedPhotos, photo.id, direction);
  if (neighbor) await decodeAhead(neighbor);
}

/** Other photos have been given an edit: the one that is probably opened next may have its first look. */
export async function lookAheadAgain() {
  if (state.photo) await scheduleNeighborDecodePrefetch(state.photo, openingLongEdge);
}

/** For a photo that is opened next, with the people that its look spares. It takes the place of the one that was decoded ahead before. */
export async function decodeAhead({ id, path }: LibraryPhoto) {
  if (!api.editor.prefetchDecodedPreview) return;
  const current = sameNavigation();
  const edit = await loadPhotoEdit(id, path);
  if (!current()) return;
  logPhotoSwitchTrace('prefetch-neighbor', { photoId: id, from: state.photo?.id });
  const decode = [path, openingLongEdge, rawDecodeOptions(edit)] as const;
  const tell = (what: string) => (failure: unknown) => console.warn(`[editor] ${what} failed:`, failure);
  await api.editor.prefetchDecodedPreview(...decode).catch(tell('prefetchDecodedPreview'));
  if (!edit || !neededFindings(edit.params).includes('person')) return;
  // The open photo's own people come first.
  await until(isResting).toBe(true);
  await handIsStill();
  if (current()) await api.editor.findPeopleAhead?.(...decode).catch(tell('findPeopleAhead'));
}
