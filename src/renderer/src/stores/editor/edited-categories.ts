import {
  COLOR_SYNC_PARAM_KEYS,
  EDIT_SYNC_CATEGORIES,
  mergeParamsBySyncCategories,
  type EditSyncCategory,
} from '#shared/edit-sync';
import type { PhotoRawChoices } from '#shared/editor-types';
import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { STAGE_TABLE } from '#shared/stages';
import { completeParams } from './default-params';
import { completeRawChoices } from './raw-choices';

type Edit = Pick<PhotoEditSnapshot, 'params' | 'geometry' | 'autoColorApplied'> & PhotoRawChoices;

const ALL = EDIT_SYNC_CATEGORIES.map(({ id }) => id);

/** Whether a photo would look different without what its edit has in these categories. Needs the defaults loaded. */
export const isEditedIn = (edit: Edit, categories: readonly EditSyncCategory[] = ALL): boolean =>
  categories.some((category) => {
    if (category === 'geometry') return isReframed(edit);
    if (category === 'color') return edit.autoColorApplied || colorOf(edit) !== colorOf({ params: null });
    const own = mergeParamsBySyncCategories({} as ProcessParams, edit.params, [category]);
    return STAGE_TABLE.some(({ keys, hasWork }) => keys.length > 0 && hasWork(own));
  });

/** The source of a RAW photo is no edit: one whose own picture is too small is developed without being asked. */
function colorOf(edit: PhotoRawChoices & { params: ProcessParams | null }): string {
  const params = completeParams(edit.params);
  const choices = { ...completeRawChoices(edit), rawSource: undefined };
  return JSON.stringify([choices, ...COLOR_SYNC_PARAM_KEYS.map((key) => params[key])]);
}

function isReframed({ geometry: { rotation, straightenDeg, crop } }: Edit): boolean {
  return rotation !== 0 || straightenDeg !== 0 || (crop !== null && Math.min(crop.width, crop.height) < 1);
}
