import {
  applyAbsoluteColorSyncParams,
  mergeParamsBySyncCategories,
  syncCategoriesIncludeGeometry,
  type EditSyncCategory,
} from '#shared/edit-sync';
import { defaultGeometry } from '#shared/editor-types';
import { placesOf, reshapingFor, reshapingUntilFound, type GivenReshaping } from '#shared/faces-by-place';
import { identityManualDelta, syncParamsFromLayers } from '#shared/layered-color-grade';
import type { EditSyncSnapshot, PhotoEditSnapshot } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { layersFromCachedEdit } from './photo-edit-record';
import { rawChoicesOf, replacedChoices } from './raw-choices';

/** AI colour is not copied as numbers: it is run on each photo anew. */
export const replaysAutoColor = (source: EditSyncSnapshot, categories: readonly EditSyncCategory[]) =>
  source.autoColorApplied && categories.includes('color');

interface Transferred {
  edit: PhotoEditSnapshot;
  /** Nobody stands there for whom the source has sliders of their own. */
  leavesFacesOut: boolean;
}

/**
 * Answers what a photo's edit becomes when it is given the chosen categories of another one. The records that the
 * photos then have in common are the same ones: painted masks would weigh too much for each of thousands.
 */
export function editTransfer(
  source: EditSyncSnapshot,
  categories: readonly EditSyncCategory[],
  defaults: ProcessParams,
): (existing: PhotoEditSnapshot | null) => Transferred {
  const withColor = categories.includes('color');
  const withGeometry = syncCategoriesIncludeGeometry(categories);
  const replay = replaysAutoColor(source, categories);
  const rawChoices = withColor ? rawChoicesOf(source) : {};
  const nothing = {} as ProcessParams;
  const copied = replay
    ? applyAbsoluteColorSyncParams(
        mergeParamsBySyncCategories(
          nothing,
          source.params,
          categories.filter((category) => category !== 'color'),
        ),
        source.params,
      )
    : mergeParamsBySyncCategories(nothing, source.params, categories);

  const reshape = (before: PhotoEditSnapshot): Partial<GivenReshaping> => {
    if (!categories.includes('portrait')) return { awaitedFaces: before.awaitedFaces };
    const { params, faceGeoms, awaitedFaces } = before;
    return faceGeoms?.length
      ? reshapingFor(source, { params, facePlaces: placesOf(faceGeoms) })
      : reshapingUntilFound(source, params, awaitedFaces);
  };

  return (existing) => {
    const before = existing ?? unedited(defaults);
    const { params: reshaping, awaitedFaces, leavesOut: leavesFacesOut = false } = reshape(before);
    const { geometry, cropCommitted } = withGeometry ? source : before;
    const own = layersFromCachedEdit(before);
    const manualDelta = withColor ? source.manualDelta : own.manualDelta;
    const aiAesthetic = withColor && !replay ? source.aiAesthetic : own.aiAesthetic;
    const params = { ...before.params, ...copied, ...reshaping };
    const edit = {
      ...before,
      ...rawChoices,
      params: syncParamsFromLayers(params, aiAesthetic, manualDelta),
      awaitedFaces,
      manualDelta,
      aiAesthetic,
      autoColorApplied: withColor ? source.autoColorApplied : before.autoColorApplied,
      pendingAutoColorReplay: withColor ? replay : before.pendingAutoColorReplay,
      geometry,
      cropCommitted,
      undoHistory: [
        ...(before.undoHistory ?? []),
        {
          params: own.params,
          manualDelta: own.manualDelta,
          aiAesthetic: own.aiAesthetic,
          autoColorApplied: before.autoColorApplied,
          ...(withGeometry && {
            display: { geometry: before.geometry, cropCommitted: before.cropCommitted },
          }),
          ...replacedChoices(before, rawChoices),
        },
      ],
    };
    return { edit, leavesFacesOut };
  };
}

export const unedited = (params: ProcessParams): PhotoEditSnapshot => ({
  params,
  geometry: defaultGeometry(),
  autoColorApplied: false,
  cropCommitted: false,
  manualDelta: identityManualDelta(),
  aiAesthetic: null,
});
