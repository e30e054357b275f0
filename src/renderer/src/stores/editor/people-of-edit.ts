import { watch } from 'vue';
import { neededFindings } from '#shared/stages';
import { ensureBodyPose, ensureFaceGeoms } from './portrait';
import { isResting, state } from './state';

/** An edit that needs people may come from another photo, whatever tools are open. */
export function lookForPeopleOfEdit() {
  watch(
    () => {
      const needed = isResting() ? neededPeople() : [];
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

const neededPeople = () => (state.params ? neededFindings(state.params) : []);

/** Looking for them takes a moment; who waits longer goes on without them. */
const PATIENCE_MS = 15_000;

/** Before an export: an effect must not be missing in the file because the search for it has only just begun. */
export function peopleOfEditSought(): Promise<void> {
  const isSought = () => {
    const needed = neededPeople();
    const ends = (status: string) => status !== 'idle' && status !== 'running';
    return (
      (!needed.includes('pose') || ends(state.bodyPoseStatus)) &&
      (!needed.includes('faces') || ends(state.faceGeomsStatus))
    );
  };
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      resolve();
    };
    const timer = setTimeout(end, PATIENCE_MS);
    const stop = watch(isSought, (isDone) => isDone && end());
    if (isSought()) end();
  });
}
