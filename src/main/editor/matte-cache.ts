import type { BodyPoseGeom } from '#shared/body-pose';
import { MIB } from '#shared/byte-units';
import type { FaceGeom } from '#shared/face-geom';
import type { FindingKinds, FindingName, Findings } from '#shared/findings';
import type { ClothingMatte, MatteCacheKeyInput, MattePlane, SkinAlphaGridLike } from '#shared/matte-types';

export type MatteKind = 'sky' | 'person';

/** What the page found out about a photo. */
export interface PortraitArtifacts {
  skinAlpha: SkinAlphaGridLike | null;
  faceGeoms: readonly FaceGeom[] | null;
  bodyPose: BodyPoseGeom | null;
}

const DEFAULT_BUDGET_BYTES = 96 * MIB;
/** The matte of a whole export would push out those of all previews. */
const MAX_ENTRY_BYTES = 24 * MIB;

let budgetBytes = DEFAULT_BUDGET_BYTES;

/** Least recently used first; by place and photo. */
const entries = new Map<string, { place: string; found: Found; bytes: number; photo: string }>();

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

/** Only the path may itself contain the separator. Keys of another form begin with it. */
export function sourcePathOfKey(key: string): string {
  const fields = key.split('|');
  return fields.length < 8 ? fields[0] : fields.slice(0, -7).join('|');
}

/** Null was looked for and isn't in the picture. */
export type Found = FindingKinds[FindingName] | null;

/** Undefined for what is not known, or no longer. The place is the finding's name, and what it builds on. */
export function getCachedFinding(place: string, photo: string): Found | undefined {
  const slot = `${place}|${photo}`;
  const entry = entries.get(slot);
  if (!entry) return undefined;
  entries.delete(slot);
  entries.set(slot, entry);
  return entry.found;
}

export function setCachedFinding(place: string, photo: string, found: Found | undefined) {
  const slot = `${place}|${photo}`;
  const bytes = arrayBytes(found);
  if (bytes > MAX_ENTRY_BYTES) return;
  entries.delete(slot);
  if (found === undefined) return;
  entries.set(slot, { place, found, bytes, photo });
  evict();
}

/** Without those that build on others: they are asked for once these are known. */
export function cachedFindings(photo: string): Findings {
  const places = [...entries.values()].filter((entry) => entry.photo === photo).map(({ place }) => place);
  const own = places.filter((place) => !place.includes(' '));
  return Object.fromEntries(own.map((place) => [place, getCachedFinding(place, photo)]));
}

export const getCachedMatte = (kind: MatteKind, key: string) =>
  (getCachedFinding(kind, key) ?? null) as MattePlane | null;
export const setCachedMatte = (kind: MatteKind, key: string, matte: MattePlane) =>
  setCachedFinding(kind, key, matte);

export const getCachedClothing = (key: string) =>
  (getCachedFinding('clothing', key) ?? null) as ClothingMatte | null;
export const setCachedClothing = (key: string, matte: ClothingMatte) =>
  setCachedFinding('clothing', key, matte);

export function getCachedPortrait(key: string): PortraitArtifacts | null {
  const { skinByColour: skin, faces, pose } = cachedFindings(key);
  if (skin === undefined && faces === undefined && pose === undefined) return null;
  return { skinAlpha: skin ?? null, faceGeoms: faces ?? null, bodyPose: pose ?? null };
}

export function patchCachedPortrait(key: string, fields: Partial<PortraitArtifacts>) {
  const { skinAlpha, faceGeoms, bodyPose } = fields;
  for (const [name, found] of Object.entries({ skinByColour: skinAlpha, faces: faceGeoms, pose: bodyPose })) {
    if (found !== undefined) setCachedFinding(name, key, found);
  }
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
