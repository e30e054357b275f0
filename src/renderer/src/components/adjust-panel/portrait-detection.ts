import { watch, type Ref } from 'vue';
import { useEditorStore } from '../../stores/editor';

/** Looks for the people in the photo as soon as the portrait tools are open and the photo has come to rest. */
export function usePortraitDetection(isOpen: Readonly<Ref<boolean>>) {
  const editor = useEditorStore();
  const seenPhotoIds = new Set<string>();

  const restingPhotoId = () => (isOpen.value && editor.isResting ? editor.photo?.id : undefined);

  /** A photo's first detection takes no earlier result; nor does one that the user asks for. */
  function detect(photoId: string, reason: 'category-select' | 'photo-ready') {
    console.info(`[ui] ensurePortraitDetection reason=${reason} photo=${photoId}`);
    const force = reason === 'category-select' || !seenPhotoIds.has(photoId);
    seenPhotoIds.add(photoId);
    void editor.ensureSkinAlpha();
    void editor.ensureFaceGeoms({ force });
    void editor.ensureBodyPose();
  }

  let detected: string | undefined;
  watch(restingPhotoId, (photoId) => {
    if (!photoId || photoId === detected) return;
    detected = photoId;
    detect(photoId, 'photo-ready');
  });

  /** To be called when the user chooses the tools, also when they are open already. */
  return function detectAgain() {
    detected = restingPhotoId();
    if (detected) return detect(detected, 'category-select');
    const { photo, status } = editor;
    console.info(
      `[ui] ensurePortraitDetection deferred reason=category-select photo=${photo?.id} status=${status}`,
    );
  };
}
