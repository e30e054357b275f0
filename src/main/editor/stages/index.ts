import { STAGE_TABLE, type StageEntry, type StageName } from '#shared/stages';
import { bodyStage } from './body';
import { clothingStage } from './clothing';
import { colorStage } from './color';
import { faceFixStage } from './face-fix';
import { imageStage } from './image';
import { lensStage } from './lens';
import { localStage } from './local';
import { reshapeStage } from './reshape';
import { retouchStage } from './retouch';
import type { Stage } from './stage';
import { whitenStage } from './whiten';

const STAGE_OF: Record<StageName, Stage> = {
  color: colorStage,
  retouch: retouchStage,
  faceFix: faceFixStage,
  whiten: whitenStage,
  reshape: reshapeStage,
  body: bodyStage,
  clothing: clothingStage,
  image: imageStage,
  local: localStage,
  lens: lensStage,
};

/** In the order in which they run. */
export const STAGES: readonly (StageEntry & Stage)[] = STAGE_TABLE.map((entry) => ({
  ...entry,
  ...STAGE_OF[entry.name],
}));
