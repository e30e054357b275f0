import type { BodyPoseGeom } from '#shared/body-pose';
import type { FaceGeom } from '#shared/face-geom';
import type { ClothingMatte, MatteCacheKeyInput, MattePlane, SkinAlphaGridLike } from '#shared/matte-types';

export type MatteKind = 'sky' | 'person';

/** What the page found out about a photo. */
export interface PortraitArtifacts {
  skinAlpha: SkinAlphaGridLike | null;
  faceGeoms: FaceGeom[] | null;
  bodyPose: BodyPoseGeom | null;
}

const MIB = 1024 * 1024;
const DEFAULT_BUDGET_BYTES = 96 * MIB;
/** The matte of a whole export would push out those of all previews. */
const MAX_ENTRY_BYTES = 24 * MIB;

let budgetBytes = DEFAULT_BUDGET_BYTES;

/** Least recently used first; by kind and photo. */
const entries = new Map<string, { value: object; bytes: number; photo: string }>();

/** The preview's size is no part of it: the models have a size of their own. */
export function matteCacheKey(input: Omit<MatteCacheKeyInput, 'width' | 'height'>): string {
  return [
    input.sourcePath,
    input.rawSource,
    input.rawWbMode,
    `lens${input.lensCorrect ? 1 : 0}`,
    input.denoiseMode,
    input.wbTemperature,
    input.wbTint,
    input.fileTag,
  ].join('|');
}

/** Only the path may itself contain the separator. */
const sourcePathOfKey = (key: string) => key.split('|').slice(0, -7).join('|');

export const getCachedMatte = (kind: MatteKind, key: string) => find<MattePlane>(kind, key);
export const setCachedMatte = (kind: MatteKind, key: string, matte: MattePlane) => store(kind, key, matte);

export const getCachedClothing = (key: string) => find<ClothingMatte>('clothing', key);
export const setCachedClothing = (key: string, matte: ClothingMatte) => store('clothing', key, matte);

export const getCachedPortrait = (key: string) => find<PortraitArtifacts>('portrait', key);

export function patchCachedPortrait(key: string, fields: Partial<PortraitArtifacts>) {
  const known = getCachedPortrait(key) ?? { skinAlpha: null, faceGeoms: null, bodyPose: null };
  store('portrait', key, { ...known, ...fields });
}

/** Null for the default. */
export function configureMatteCacheBudget(bytes: number | null) {
  budgetBytes = bytes ?? DEFAULT_BUDGET_BYTES;
  evict();
}

export const clearMatteCache = () => entries.clear();

export function dropMattesForSourcePath(sourcePath: string) {
  for (const [slot, { photo }] of entries) if (sourcePathOfKey(photo) === sourcePath) entries.delete(slot);
}

function find<Value extends object>(kind: string, photo: string): Value | null {
  const slot = `${kind}|${photo}`;
  const entry = entries.get(slot);
  if (!entry) return null;
  entries.delete(slot);
  entries.set(slot, entry);
  return entry.value as Value;
}

function store(kind: string, photo: string, value: object) {
  const slot = `${kind}|${photo}`;
  entries.delete(slot);
  const bytes = arrayBytes(value);
  if (bytes > MAX_ENTRY_BYTES) return;
  entries.set(slot, { value, bytes, photo });
  evict();
}

function evict() {
  let total = 0;
  for (const { bytes } of entries.values()) total += bytes;
  for (const [slot, { bytes }] of entries) {
    if (total <= budgetBytes) return;
    entries.delete(slot);
    total -= bytes;
  }
}

function arrayBytes(value: unknown): number {
  if (ArrayBuffer.isView(value)) return value.byteLength;
  if (typeof value !== 'object' || value === null) return 0;
  return Object.values(value).reduce<number>((sum, part) => sum + arrayBytes(part), 0);
}
