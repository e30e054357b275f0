import type { LibraryPhoto } from '#shared/library-types';
import { canFetchOriginalPreview } from '#shared/original-preview-policy';
import { isOvertaken } from '#shared/preview-session-types';
import { failureText } from '../../lib/failure-text';
import { counters, sameNavigation } from './counters';
import { state } from './state';

let loading: Promise<void> | null = null;

/** The photo as decoded, for comparison and for the detectors: all who ask share one fetch. */
export function loadOriginalPreview(): Promise<void> {
  const { photo } = state;
  if (!photo) return Promise.resolve();
  if (state.originalPreviewStatus === 'ready') {
    if (state.originalPreviewSourcePath === photo.path) return Promise.resolve();
    dropOriginalPreview();
  }
  if (!canFetchOriginalPreview(state.status)) return Promise.resolve();
  if (loading) return loading;
  const fetching = fetchOriginalPreview(photo).finally(() => {
    if (loading === fetching) loading = null;
  });
  loading = fetching;
  return fetching;
}

async function fetchOriginalPreview(photo: LibraryPhoto) {
  const current = sameNavigation();
  state.originalPreviewStatus = 'loading';
  state.originalPreviewError = null;
  const sessionId = counters.previewSessionId;
  const changed = () => sessionId !== counters.previewSessionId;
  try {
    const frame = await api.editor.renderOriginalPreview();
    if (!current()) return;
    // The photo was decoded anew meanwhile, or its session had not begun: the one of another photo answered.
    if (changed()) return await fetchOriginalPreview(photo);
    if (frame.sourcePath !== undefined && frame.sourcePath !== photo.path) {
      console.warn('[editor] loadOriginalPreview discarded stale frame:', frame.sourcePath, photo.path);
      dropOriginalPreview();
      return;
    }
    state.originalPreviewImageData = new ImageData(frame.pixels, frame.width, frame.height);
    state.originalPreviewSourcePath = photo.path;
    state.originalPreviewStatus = 'ready';
  } catch (failure) {
    if (!current()) return;
    if (isOvertaken(failure)) {
      if (changed()) return await fetchOriginalPreview(photo);
      dropOriginalPreview();
      return;
    }
    console.error('[editor] loadOriginalPreview failed:', failure);
    state.originalPreviewStatus = 'error';
    state.originalPreviewError = failureText(failure, '原图加载失败');
  }
}

/** For every new decode of the photo. */
export function dropOriginalPreview() {
  state.originalPreviewImageData = null;
  state.originalPreviewStatus = 'idle';
  state.originalPreviewSourcePath = null;
  state.originalPreviewError = null;
}

/** Another photo must not wait for what was asked about this one. */
export function forgetOriginalPreview() {
  loading = null;
}
