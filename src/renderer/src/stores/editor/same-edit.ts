import { COLOR_ABSOLUTE_SYNC_PARAM_KEYS } from '#shared/edit-sync';
import { defaultGeometry } from '#shared/editor-types';
import type { PhotoEditSnapshot } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { STAGE_TABLE } from '#shared/stages';
import { completeParams, knownDefaultParams } from './default-params';
import { completeRawChoices } from './raw-choices';
import { unedited } from './transferred-edit';

/** None for a photo that was never edited. */
export type MaybeEdit = PhotoEditSnapshot | null | undefined;
type ParamKey = keyof ProcessParams;

const stageKeys = new Set<ParamKey>(STAGE_TABLE.flatMap(({ keys }) => keys));
/** The other colour parameters are sums: what the AI adds to them may differ from one opening to the next. */
const COLOR_KEYS = COLOR_ABSOLUTE_SYNC_PARAM_KEYS.filter((key) => !stageKeys.has(key));

/**
 * Whether the user has made the same of a photo both times, on whatever way. What the application finds out by itself
 * is no difference, nor is a tool that was only looked at.
 */
export function isSameEdit(one: MaybeEdit, other: MaybeEdit): boolean {
  const a = one ?? unedited(completeParams(null));
  const b = other ?? unedited(completeParams(null));
  const defaults = knownDefaultParams();
  const haveSame = (key: ParamKey) =>
    isEqual(a.params[key] ?? defaults?.[key] ?? null, b.params[key] ?? defaults?.[key] ?? null);
  // Found out by itself, whose face is whose adds no step, nor does who the faces are that another photo's edit meant.
  const isSameStep = a.undoHistory?.at(-1) === b.undoHistory?.at(-1);
  const areFacesNamed = isSameStep && !a.awaitedFaces !== !b.awaitedFaces;
  return (
    a.autoColorApplied === b.autoColorApplied &&
    isEqual(a.manualDelta, b.manualDelta) &&
    isEqual(frameOf(a), frameOf(b)) &&
    isEqual(completeRawChoices(a), completeRawChoices(b)) &&
    COLOR_KEYS.every(haveSame) &&
    STAGE_TABLE.every(
      ({ name, keys, hasWork }) =>
        (name === 'reshape' && areFacesNamed) ||
        keys.every((key) => (key === 'faceGroupTags' && isSameStep) || haveSame(key)) ||
        !(hasWork(a.params) || hasWork(b.params)),
    )
  );
}

/** As it is delivered. */
function frameOf({ geometry }: PhotoEditSnapshot) {
  const { rotation, straightenDeg, crop } = { ...defaultGeometry(), ...geometry };
  const isWhole = !straightenDeg && crop && Math.min(crop.width, crop.height) >= 1;
  return { rotation, straightenDeg, crop: isWhole ? null : crop };
}

/** Records are replaced when they change: painted masks are mostly the same ones, and not gone through. */
function isEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  const [ofA, ofB] = [Object.entries(a), b as Record<string, unknown>];
  return ofA.length === Object.keys(b).length && ofA.every(([key, value]) => isEqual(value, ofB[key]));
}
