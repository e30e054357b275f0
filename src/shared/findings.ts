import type { BodyPoseGeom } from './body-pose';
import type { FaceBox } from './face-box';
import type { FaceGeom } from './face-geom';
import type { LightCorrection } from './light-correction';
import type {
  Backdrop,
  ClickableThings,
  ClothFolds,
  ClothingMatte,
  MatteBorder,
  MattePlane,
  PersonParts,
  SkinAlphaGridLike,
} from './matte-types';
import type { FaceReshapePersonGroup } from './process-params';

/**
 * What can be found in a photo. All of it lies on the whole photo as it was decoded, never on a frame of it: a turn,
 * a crop or a smaller preview changes none of it.
 */
export interface FindingKinds {
  /** Those that show enough of themselves for a mesh; an edit names them by their place in this list. */
  faces: readonly FaceGeom[];
  /** All of them, in profile too, largest first: what the tools go by where a face has no mesh. */
  faceBoxes: readonly FaceBox[];
  /** Those of the boxes that are no person's, beside others that are. */
  paintedFaces: readonly FaceBox[];
  /** Whose face it is, by the face's place in the list, as decimal text. */
  faceGroups: Readonly<Record<string, FaceReshapePersonGroup>>;
  pose: BodyPoseGeom;
  person: MattePlane;
  parts: PersonParts;
  sky: MattePlane;
  /** The one grid that the skin tools use, for the screen as for files. */
  skin: SkinAlphaGridLike;
  /** The same without eyes, brows, lips and nostrils: what the skin tools change. */
  bareSkin: SkinAlphaGridLike;
  /** What evens it. */
  skinRetouch: LightCorrection;
  /** What takes these away, face by face. */
  shine: readonly LightCorrection[];
  darkCircles: readonly LightCorrection[];
  neckLines: readonly LightCorrection[];
  /** What the page takes for skin, where the model for people is missing. */
  skinByColour: SkinAlphaGridLike;
  clothing: ClothingMatte;
  /** What can be chosen by a click. */
  things: ClickableThings;
  /** What smooths the folds in garments, the fine and the coarse ones. */
  clothFolds: ClothFolds;
  /** What lies behind people, as a whole. */
  backdrop: Backdrop;
  /** People strand by strand, as a new background needs them. */
  cutOut: MattePlane;
  /** What lies on both sides of the edge of people, and of the sky. */
  personBorder: MatteBorder;
  skyBorder: MatteBorder;
}
export type FindingName = keyof FindingKinds;

/** Null was looked for and isn't in the picture; what is absent is not known. */
export type Findings = { readonly [Name in FindingName]?: FindingKinds[Name] | null };
