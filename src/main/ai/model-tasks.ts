import { computePersonParts } from '../editor/hair-matting-engine';
import { buildSkinAlphaFromPerson } from '../editor/findings/skin-grid';
import { detectYunetFaceBoxes } from '../editor/yunet-face-detector';
import { runModel } from './run-model';

/**
 * What the process for models does. A tool that prepares pictures for its model adds its whole work here: from the
 * photo's pixels to what was found in them.
 */
export const modelTasks = { runModel, detectYunetFaceBoxes, computePersonParts, buildSkinAlphaFromPerson };
