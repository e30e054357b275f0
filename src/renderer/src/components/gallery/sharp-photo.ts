import { useElementSize } from '@vueuse/core';
import { computed, shallowRef, watch, type Ref } from 'vue';
import type { LibraryPhoto } from '#shared/library-types';
import { canFetchOriginalPreview } from '#shared/original-preview-policy';
import { useEditorStore } from '../../stores/editor';
import { usePreviewRequests } from '../editor-canvas/preview-requests';

const NEVER = computed(() => false);

/**
 * The selected photo with as many pixels as the stage can show, or null until they are there. It is opened as on
 * the retouch page, which then has it at once; shown is the unedited picture, like all thumbnails.
 */
export function useSharpPhoto(
  photo: Readonly<Ref<LibraryPhoto | null>>,
  stage: Readonly<Ref<HTMLElement | null>>,
) {
  const editor = useEditorStore();
  const { width, height } = useElementSize(stage);
  const stageSize = computed(() => ({ width: width.value, height: height.value }));
  usePreviewRequests({
    stageSize,
    nativeSize: stageSize,
    pictureEdge: computed(() => Math.max(width.value, height.value)),
    shown: shallowRef(null),
    cropToolOpen: NEVER,
    compareEnabled: NEVER,
    primaryScrollTarget: () => null,
  });

  watch(
    () =>
      editor.photo?.id === photo.value?.id &&
      canFetchOriginalPreview(editor.status) &&
      editor.originalPreviewStatus === 'idle',
    (isWanted) => isWanted && void editor.loadOriginalPreview(),
    { immediate: true },
  );

  const shown = shallowRef<{ path: string; image: ImageData } | null>(null);
  watch(
    [() => editor.originalPreviewImageData, () => photo.value?.path],
    ([image, path]) => {
      if (image && path && editor.originalPreviewSourcePath === path) shown.value = { path, image };
      // A larger decode drops the picture until the new one is there.
      else if (shown.value?.path !== path) shown.value = null;
    },
    { immediate: true },
  );
  return computed(() => shown.value?.image ?? null);
}
