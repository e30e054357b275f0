import { computed, shallowRef, watch } from 'vue';
import { displayedFrame } from '#shared/displayed-frame';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { longEdge, type Size } from '#shared/rect';
import { useEditorStore } from '../../stores/editor';
import { usePreviewPreferencesStore } from '../../stores/preview-preferences';
import type { FrameView } from './frame-view';

export interface ShownFrame extends FrameView {
  photoId: string;
  image: ImageData;
}

const NO_SIZE: Size = { width: 0, height: 0 };

/**
 * The frame on show with the place it has. While another photo is being opened, the store still holds the
 * frame of the last one, and already the geometry and size of the next: that frame stays as it was.
 */
export function useShownFrame() {
  const editor = useEditorStore();
  const preferences = usePreviewPreferencesStore();
  const shown = shallowRef<ShownFrame | null>(null);

  const cropToolOpen = computed(() => editor.activeAdjustTab === 'crop');

  // Dragging the crop's corners changes nothing of the frame below.
  const geometry = computed<EditGeometry>((last) => {
    const next = editor.displayGeometry() ?? defaultGeometry();
    return last && JSON.stringify(last) === JSON.stringify(next) ? last : next;
  });

  watch(
    () =>
      [
        editor.photo?.id,
        editor.previewImageData,
        editor.previewWidth,
        editor.previewHeight,
        editor.sourceWidth,
        editor.sourceHeight,
        geometry.value,
        editor.previewPaintEpoch,
      ] as const,
    ([photoId, image, width, height, sourceWidth, sourceHeight, frameGeometry]) => {
      if (!photoId || !image) {
        shown.value = null;
        return;
      }
      const last = shown.value;
      if (last && last.image === image && last.photoId !== photoId) return;
      const preview =
        width > 0 && height > 0 ? { width, height } : { width: image.width, height: image.height };
      const lens = editor.params?.lensDistortion ?? 0;
      const file = { width: sourceWidth, height: sourceHeight };
      // Not known while the same photo is being opened anew.
      const picture =
        longEdge(file) > 0
          ? fileOfPicture(file, preview)
          : last?.photoId === photoId
            ? last.picture
            : preview;
      shown.value = { photoId, image, picture, geometry: frameGeometry, lens };
    },
    { immediate: true },
  );

  /**
   * The whole picture as its finest preview shows it, whether that is there yet or not: percents count from its pixels,
   * and neither a larger decode nor a smaller one changes the picture's place.
   */
  const refinedPicture = computed<Size>((last) => {
    if (!shown.value) return sameSize(last, NO_SIZE);
    const { picture } = shown.value;
    return sameSize(last, withLongEdge(picture, Math.min(preferences.modeCap, longEdge(picture))));
  });

  // Each decode rounds its sides to whole pixels, and another quality may be chosen: what is being looked at closely
  // keeps its size all the same.
  const zoomBase = shallowRef<Size>(NO_SIZE);
  watch(
    [() => editor.zoomMode, refinedPicture],
    ([mode, picture]) => {
      const base = zoomBase.value;
      if (mode === 'fit' || longEdge(base) === 0) zoomBase.value = picture;
      else if (!differOnlyInSize(base, picture)) zoomBase.value = withLongEdge(picture, longEdge(base));
    },
    { immediate: true, flush: 'sync' },
  );

  /** The frame as displayed at 100 %. */
  const nativeSize = computed<Size>((last) => {
    if (!shown.value) return sameSize(last, NO_SIZE);
    const { width, height } = displayedFrame(zoomBase.value, shown.value.geometry);
    return sameSize(last, { width, height });
  });

  /** How many times longer the whole picture is than the part of it that is cut out. */
  const cropFactor = computed(() => {
    if (!shown.value?.geometry.crop || longEdge(nativeSize.value) === 0) return 1;
    const whole = displayedFrame(zoomBase.value, { ...shown.value.geometry, crop: null });
    return longEdge(whole) / longEdge(nativeSize.value);
  });

  return { shown, nativeSize, cropFactor, cropToolOpen };
}

/** Keeps the record when nothing changed, so that a new frame of the same size moves nothing. */
export function sameSize(last: Size | undefined, next: Size): Size {
  return last && last.width === next.width && last.height === next.height ? last : next;
}

/** A camera's own picture may have another shape than its sensor. */
const fileOfPicture = (file: Size, picture: Size): Size =>
  differOnlyInSize(file, picture) ? file : withLongEdge(picture, longEdge(file));

function withLongEdge(size: Size, edge: number): Size {
  const scale = edge / longEdge(size);
  return { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
}

const differOnlyInSize = (a: Size, b: Size) =>
  Math.abs(a.width * b.height - a.height * b.width) <= Math.max(longEdge(a), longEdge(b));
