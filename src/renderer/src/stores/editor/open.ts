import type { LibraryPhoto } from '#shared/library-types';
import { DRAG_PROXY_LONG_EDGE } from '#shared/preview-stage';
import { counters } from './counters';
import { renderNow } from './render';
import { state } from './state';

export interface OpenPhotoOptions {
  /** Opens the photo on show anew. */
  force?: boolean;
  /** Keeps nothing of the photo being left, and shows nothing remembered of the new one. */
  skipRemember?: boolean;
}

export async function openPhoto(photo: LibraryPhoto, _desiredLongEdge?: number, _options?: OpenPhotoOptions) {
  const mine = ++counters.navigationGeneration;
  state.photo = photo;
  state.params = null;
  state.status = 'loading';
  state.error = null;
  try {
    const [defaults, opened] = await Promise.all([
      api.editor.defaultParams(),
      api.editor.openPreview(photo.path, DRAG_PROXY_LONG_EDGE),
    ]);
    if (mine !== counters.navigationGeneration) return;
    state.params = defaults;
    state.previewWidth = opened.width;
    state.previewHeight = opened.height;
    await renderNow();
  } catch (failure) {
    if (mine !== counters.navigationGeneration) return;
    state.status = 'error';
    state.error = (failure as Error).message;
  }
}

export async function prepareLeaveProject() {}
