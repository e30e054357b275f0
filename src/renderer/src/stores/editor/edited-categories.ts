import { EDIT_SYNC_CATEGORIES, mergeParamsBySyncCategories, type EditSyncCategory } from '#shared/edit-sync';
import type { PhotoRawChoices } from '#shared/editor-types';
import { HSL_BAND_KEYS } from '#shared/layered-color-grade';
import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import { COLOR_SLIDER_KEYS, TONE_CURVE_IDENTITY_Y, type ProcessParams } from '#shared/process-params';
import { STAGE_TABLE } from '#shared/stages';
import { completeParams } from './default-params';
import { replacedChoices } from './raw-choices';

type Edit = Pick<PhotoEditSnapshot, 'params' | 'geometry' | 'autoColorApplied'> & PhotoRawChoices;

const ALL = EDIT_SYNC_CATEGORIES.map(({ id }) => id);

/** Whether a photo would look different without what its edit has in these categories. Needs the defaults loaded. */
export const isEditedIn = (edit: Edit, categories: readonly EditSyncCategory[] = ALL): boolean =>
  categories.some((category) => {
    if (category === 'geometry') return isReframed(edit);
    if (category === 'color') return hasColour(edit);
    const own = mergeParamsBySyncCategories({} as ProcessParams, edit.params, [category]);
    return STAGE_TABLE.some(({ keys, hasWork }) => keys.length > 0 && hasWork(own));
  });

/** These only say how others work. */
const NOTHING_BY_ITSELF = ['splitShadowHue', 'splitHighlightHue', 'splitBalance', 'styleLutIntensity'];
const SLIDERS = COLOR_SLIDER_KEYS.filter((key) => !NOTHING_BY_ITSELF.includes(key));
const BESIDE_GRADE = STAGE_TABLE.filter(({ name, category }) => category === 'color' && name !== 'color');

function hasColour(edit: Edit): boolean {
  const params = completeParams(edit.params);
  const { styleLutPath, styleLutIntensity, toneCurves } = params;
  const isCurved = [toneCurves.master, toneCurves.r, toneCurves.g, toneCurves.b].some((curve) =>
    curve.some((y, index) => y !== TONE_CURVE_IDENTITY_Y[index]),
  );
  return (
    edit.autoColorApplied ||
    SLIDERS.some((key) => params[key] !== 0) ||
    HSL_BAND_KEYS.some((key) => params[key].some((value) => value !== 0)) ||
    (Boolean(styleLutPath) && styleLutIntensity > 0) ||
    (toneCurves.enabled && isCurved) ||
    BESIDE_GRADE.some(({ hasWork }) => hasWork(params)) ||
    isDevelopedDifferently(edit)
  );
}

/** The source of a RAW photo is no edit: one whose own picture is too small is developed without being asked. */
const isDevelopedDifferently = (edit: PhotoRawChoices) =>
  replacedChoices({}, { ...edit, rawSource: undefined }).rawChoices !== undefined;

function isReframed({ geometry: { rotation, straightenDeg, crop } }: Edit): boolean {
  return rotation !== 0 || straightenDeg !== 0 || (crop !== null && Math.min(crop.width, crop.height) < 1);
}
