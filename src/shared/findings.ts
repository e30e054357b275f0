import type { BodyPoseGeom } from './body-pose';
import type { FaceGeom } from './face-geom';
import type { ClothingMatte, MattePlane, SkinAlphaGridLike } from './matte-types';

/**
 * What can be found in a photo. All of it lies on the whole photo as it was decoded, never on a frame of it: a turn,
 * a crop or a smaller preview changes none of it.
 */
export interface FindingKinds {
  faces: readonly FaceGeom[];
  pose: BodyPoseGeom;
  person: MattePlane;
  sky: MattePlane;
  skin: SkinAlphaGridLike;
  clothing: ClothingMatte;
}
export type FindingName = keyof FindingKinds;

/** Null was looked for and isn't in the picture; what is absent is not known. */
export type Findings = { readonly [Name in FindingName]?: FindingKinds[Name] | null };
