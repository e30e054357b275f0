import type { FindingName } from '#shared/findings';
import { SETTLE_PREVIEW_LONG_EDGE } from '#shared/preview-quality';
import { backdrop, cutOut, personBorder, skyBorder } from './backdrop';
import { bareSkin, skinRetouch } from './bare-skin';
import { darkCircles, neckLines, shine } from './face-light';
import type { Finder } from './finder';
import { clothFolds, clothing, faceBoxes, faceGroups, paintedFaces, parts, person, skin } from './people';
import { sky } from './sky';
import { things } from './things';

/** So that a file's findings are those of the screen: never is a finder shown more of a photo. */
export const FINDING_LONG_EDGE = SETTLE_PREVIEW_LONG_EDGE;

/** Who looks for what. All else is told by the page or stays unknown, and what needs it is left out. */
export const finders: { [Name in FindingName]?: Finder<Name> } = {
  faceBoxes,
  paintedFaces,
  faceGroups,
  person,
  parts,
  skin,
  bareSkin,
  skinRetouch,
  shine,
  darkCircles,
  neckLines,
  clothing,
  clothFolds,
  sky,
  things,
  backdrop,
  cutOut,
  personBorder,
  skyBorder,
};
