import { presetName, type EditPreset } from '#shared/edit-preset-types';
import {
  DEFAULT_EDIT_SYNC_CATEGORIES,
  mergeParamsBySyncCategories,
  paramsForOthers,
} from '#shared/edit-sync';
import { defaultGeometry } from '#shared/editor-types';
import { migrateV1PhotoEdit, removeEffectiveAiPop } from '#shared/layered-color-grade';
import type { ProcessParams } from '#shared/process-params';
import { changeEditAsStep } from './change-edit';
import { sameNavigation } from './counters';
import { fittedToPhoto, geometryForOthers } from './framing';
import { liveParams } from './live-edit';
import { whenEditable } from './quick-hand';
import { state } from './state';
import { tellDone } from './status-line';

export async function applyEditPreset(presetId: string) {
  const current = sameNavigation();
  const preset = await api.editor.readEditPreset(presetId);
  if (!current()) return;
  if (!preset) {
    state.syncStatusMessage = '预设不存在或已删除';
    return;
  }
  await whenEditable(() => applyPreset(preset));
}

async function applyPreset(preset: EditPreset) {
  if (!liveParams()) return;
  const geometry = preset.includeGeometry ? preset.geometry : undefined;
  // A preset of the geometry alone changes nothing else.
  const categories =
    preset.categories.length > 0 || geometry ? preset.categories : DEFAULT_EDIT_SYNC_CATEGORIES;

  // Earlier ones tell whose face was whose, too.
  const given = paramsForOthers(preset.params, 0);
  const params = mergeParamsBySyncCategories(state.params!, given, categories);
  await changeEditAsStep({
    params,
    ...(categories.includes('color') && { manualDelta: manualDeltaOf(params) }),
    ...(geometry && {
      display: {
        geometry: fittedToPhoto({ ...defaultGeometry(), ...geometry, fromOtherPhoto: true }),
        cropCommitted: Boolean(geometry.crop),
      },
    }),
  });
  tellDone(`已应用预设「${preset.name}」`);
}

/** What the AI did not bring is by hand: the preset's colour stays whatever moves next. */
function manualDeltaOf(params: ProcessParams) {
  const { aiAesthetic } = state;
  const byHand = aiAesthetic ? removeEffectiveAiPop(params, aiAesthetic) : params;
  return migrateV1PhotoEdit(byHand, false).manualDelta;
}

/** Answers whether there was an edit to save. */
export async function saveEditPresetFromCurrent({
  name,
  categories,
  includeGeometry,
}: Pick<EditPreset, 'name' | 'categories' | 'includeGeometry'>): Promise<boolean> {
  const params = liveParams();
  if (!params) return false;
  const geometry = geometryForOthers(state.geometry);
  await api.editor.saveEditPreset({
    name,
    categories: [...categories],
    params: paramsForOthers(params, state.faceGeoms?.length ?? 0),
    includeGeometry,
    ...(includeGeometry && { geometry }),
  });
  state.syncStatusMessage = `已保存预设「${presetName(name)}」`;
  return true;
}
