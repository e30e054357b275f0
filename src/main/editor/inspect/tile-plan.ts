import type { BodyPoseGeom } from '#shared/body-pose';
import type { FaceGeom } from '#shared/face-geom';
import type { FindingName, Findings } from '#shared/findings';
import {
  classifyInspectGrade,
  INSPECT_FEATURES,
  type InspectGradeKind,
} from '#shared/inspect-grade-classify';
import type { InspectGlobalMaskPlane, InspectGlobalMasks } from '#shared/inspect-global-masks';
import type { InspectViewportResult } from '#shared/inspect-overlay';
import type { ClothingMatte } from '#shared/matte-types';
import { STAGE_TABLE } from '#shared/stages';
import type { FramedSource } from './framed-source';
import { surroundingsOf, type Surroundings, type TileEdit } from './grade-tiles';

export type InspectRefusal = Exclude<InspectViewportResult, { ok: true }>;

/** What is known of a photo, each over the whole of it. */
export interface InspectPortrait {
  masks?: InspectGlobalMasks;
  faceGeoms?: readonly FaceGeom[];
  bodyPose?: BodyPoseGeom | null;
  /** All garments in one plane, or what the open photo has of them. */
  clothingMask?: InspectGlobalMaskPlane | ClothingMatte | null;
}

const garments = new WeakMap<InspectGlobalMaskPlane, ClothingMatte>();

/** The same record for the same plane: caches tell findings apart by it. */
function garmentOf(plane: InspectGlobalMaskPlane | ClothingMatte): ClothingMatte {
  if ('clothing' in plane) return plane;
  const { data, width, height } = plane;
  const known = garments.get(plane);
  const garment = known ?? { clothing: data, upper: data, lower: data, width, height, source: 'schp' };
  if (!known) garments.set(plane, garment);
  return garment;
}

/** What is missing has not been looked for. */
export const findingsFrom = ({ masks, faceGeoms, bodyPose, clothingMask }: InspectPortrait): Findings => ({
  person: masks?.personMask ?? undefined,
  sky: masks?.skyMatte ?? undefined,
  skin: masks?.skinAlpha ?? undefined,
  faces: faceGeoms?.length ? faceGeoms : undefined,
  pose: bodyPose ?? undefined,
  clothing: clothingMask ? garmentOf(clothingMask) : undefined,
});

export interface TilePlan {
  kind: Exclude<InspectGradeKind, 'full-frame'>;
  surroundings: Surroundings;
}

export const FULL_FRAME: InspectRefusal = { ok: false, reason: 'full-frame', kind: 'full-frame' };

/** Whether tiles can show the edit, and how much around them they read. */
export function planTiles(source: FramedSource, edit: TileEdit): TilePlan | InspectRefusal {
  const { params, findings } = edit;
  const isKnown = (name: FindingName) => findings[name] !== undefined;
  const waiting = STAGE_TABLE.filter(
    ({ hasWork, needs, goesWithout, startsWith }) =>
      hasWork(params) &&
      !goesWithout &&
      !(startsWith ? startsWith.some(isKnown) : needs(params).every(isKnown)),
  );
  // Layers on large masks go without some of them, as they do in the preview.
  if (waiting.some(({ inParts }) => !inParts)) return FULL_FRAME;
  const kind = classifyInspectGrade({
    params,
    ...Object.fromEntries(INSPECT_FEATURES.map((feature) => [feature, true])),
    globalMasks: isKnown('person') || isKnown('sky') || isKnown('skin'),
    planLocalTiles: waiting.length === 0,
  });
  const surroundings = surroundingsOf(source, edit);
  if (kind === 'full-frame' || !Number.isFinite(surroundings.halo)) {
    return { ok: false, reason: 'full-frame', kind };
  }
  return { kind, surroundings };
}
