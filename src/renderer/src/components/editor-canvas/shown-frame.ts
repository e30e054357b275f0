import { computed, shallowRef, watch } from 'vue';
import { displayedFrame, type Size } from '#shared/displayed-frame';
import type { EditGeometry } from '#shared/editor-types';
import { useEditorStore } from '../../stores/editor';
import type { FrameView } from './frame-view';

export interface ShownFrame extends FrameView {
  photoId: string;
  image: ImageData;
}

/**
 * The frame on show with the place it has. While another photo is being opened, the store still holds the
 * frame of the last one, and already the geometry and size of the next: that frame stays as it was.
 */
export function useShownFrame() {
  const editor = useEditorStore();
  const shown = shallowRef<ShownFrame | null>(null);

  const cropToolOpen = computed(() => editor.activeAdjustTab === 'crop');
  const cropShown = computed(() => editor.cropCommitted && !cropToolOpen.value);

  // Dragging the crop's corners changes nothing of the frame below.
  const geometry = computed<EditGeometry>((last) => {
    const next = { ...editor.geometry, crop: cropShown.value ? editor.geometry.crop : null };
    const same =
      last?.rotation === next.rotation &&
      last.straightenDeg === next.straightenDeg &&
      last.crop === next.crop;
    return same ? last : next;
  });

  watch(
    () =>
      [
        editor.photo?.id,
        editor.previewImageData,
        editor.previewWidth,
        editor.previewHeight,
        geometry.value,
        editor.previewPaintEpoch,
      ] as const,
    ([photoId, image, width, height, frameGeometry]) => {
      if (!photoId || !image) {
        shown.value = null;
        return;
      }
      const last = shown.value;
      if (last && last.image === image && last.photoId !== photoId) return;
      const picture =
        width > 0 && height > 0 ? { width, height } : { width: image.width, height: image.height };
      shown.value = { photoId, image, picture, geometry: frameGeometry };
    },
    { immediate: true },
  );

  // Percents count from the preview's own pixels. A larger decode of what is being looked at closely must not
  // change its size on screen, so they go on counting from the size that the zoom began with.
  const pictureEdge = computed(() => longEdge(shown.value?.picture));
  const zoomBaseEdge = shallowRef(0);
  watch(
    [() => editor.zoomMode, pictureEdge],
    ([mode, edge]) => {
      if (mode === 'fit' || zoomBaseEdge.value === 0) zoomBaseEdge.value = edge;
    },
    { immediate: true, flush: 'sync' },
  );

  /** The frame as displayed at 100 %. */
  const nativeSize = computed<Size>((last) => {
    if (!shown.value) return sameSize(last, { width: 0, height: 0 });
    const { width, height } = displayedFrame(shown.value.picture, shown.value.geometry);
    const scale = zoomBaseEdge.value / pictureEdge.value;
    return sameSize(last, { width: width * scale, height: height * scale });
  });

  return { shown, nativeSize, cropToolOpen };
}

/** Keeps the record when nothing changed, so that a new frame of the same size moves nothing. */
export function sameSize(last: Size | undefined, next: Size): Size {
  return last && last.width === next.width && last.height === next.height ? last : next;
}

const longEdge = (size?: Size) => (size ? Math.max(size.width, size.height) : 0);
