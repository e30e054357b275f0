import { bodyStage } from './body';
import { clothingStage } from './clothing';
import { colorStage } from './color';
import { faceFixStage } from './face-fix';
import { imageStage } from './image';
import { lensStage } from './lens';
import { localStage } from './local';
import { presentStage } from './present';
import { reshapeStage } from './reshape';
import { retouchStage } from './retouch';
import type { Stage } from './stage';
import { whitenStage } from './whiten';

/** In the order in which they run. */
export const STAGES: readonly Stage[] = [
  colorStage,
  retouchStage,
  faceFixStage,
  whitenStage,
  reshapeStage,
  bodyStage,
  clothingStage,
  imageStage,
  localStage,
  lensStage,
  presentStage,
];
