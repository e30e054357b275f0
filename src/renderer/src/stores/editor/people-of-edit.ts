import { watch } from 'vue';
import { neededFindings } from '#shared/stages';
import { ensureBodyPose, ensureFaceGeoms } from './portrait';
import { isResting, state } from './state';

/** An edit that needs people may come from another photo, whatever tools are open. */
export function lookForPeopleOfEdit() {
  watch(
    () => {
      const needed = isResting() && state.params ? neededFindings(state.params) : [];
      if (state.bodyPoseStatus === 'idle' && needed.includes('pose')) return 'pose';
      return state.faceGeomsStatus === 'idle' && needed.includes('faces') ? 'faces' : null;
    },
    (missing) => {
      if (!missing) return;
      // They also tell how many people there are.
      if (state.faceGeomsStatus === 'idle') void ensureFaceGeoms();
      if (missing === 'pose') void ensureBodyPose();
    },
  );
}
