import { watch, type Ref } from 'vue';
import { neededFindings } from '#shared/stages';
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

  // An edit that needs them may come from another photo, whatever tools are open.
  watch(
    () => {
      const needed = editor.isResting && editor.params ? neededFindings(editor.params) : [];
      if (editor.bodyPoseStatus === 'idle' && needed.includes('pose')) return 'pose';
      return editor.faceGeomsStatus === 'idle' && needed.includes('faces') ? 'faces' : null;
    },
    (missing) => {
      if (!missing) return;
      // They also tell how many people there are.
      if (editor.faceGeomsStatus === 'idle') void editor.ensureFaceGeoms();
      if (missing === 'pose') void editor.ensureBodyPose();
    },
  );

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
