import { COLOR_SYNC_PARAM_KEYS, mergeParamsBySyncCategories, type EditSyncCategory } from '#shared/edit-sync';
import type { EditSyncSnapshot, PhotoEditSnapshot } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { STAGE_TABLE } from '#shared/stages';
import { completeParams } from './default-params';
import { completeRawChoices } from './raw-choices';

type Edit = EditSyncSnapshot | PhotoEditSnapshot;

/** Whether a photo would look different without what its edit has in these categories. Needs the defaults loaded. */
export const isEditedIn = (edit: Edit, categories: readonly EditSyncCategory[]): boolean =>
  categories.some((category) => {
    if (category === 'geometry') return isReframed(edit);
    if (category === 'color') return edit.autoColorApplied || colorOf(edit) !== colorOf({ params: null });
    const own = mergeParamsBySyncCategories({} as ProcessParams, edit.params, [category]);
    return STAGE_TABLE.some(({ keys, hasWork }) => keys.length > 0 && hasWork(own));
  });

/** The source of a RAW photo is no edit: one whose own picture is too small is developed without being asked. */
function colorOf(edit: Omit<Partial<Edit>, 'params'> & { params: ProcessParams | null }): string {
  const params = completeParams(edit.params);
  const choices = { ...completeRawChoices(edit), rawSource: undefined };
  return JSON.stringify([choices, ...COLOR_SYNC_PARAM_KEYS.map((key) => params[key])]);
}

function isReframed({ geometry: { rotation, straightenDeg, crop } }: Edit): boolean {
  return rotation !== 0 || straightenDeg !== 0 || (crop !== null && Math.min(crop.width, crop.height) < 1);
}
