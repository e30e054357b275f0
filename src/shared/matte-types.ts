import type { RawDecodeOptions } from './editor-types';
import type { FaceBox } from './face-box';
import type { LightCorrection } from './light-correction';
import type { RgbFrame } from './pixel-frames';

/** A soft mask over a whole frame: values 0..1, row by row, in a size of its own. */
export interface MattePlane {
  data: Float32Array;
  width: number;
  height: number;
}

/** How much each cell shows skin. Without data and size: no person was found. */
export type SkinAlphaGridLike = MattePlane;

/** People as a whole, and what each place shows of them; each plane has a size of its own. */
export type PersonParts = Record<'person' | 'hair' | 'faceSkin' | 'bodySkin' | 'clothing', MattePlane>;

/** Garments of one frame, as planes of one size. */
export interface ClothingMatte {
  clothing: Float32Array;
  upper: Float32Array;
  lower: Float32Array;
  width: number;
  height: number;
  /** The parsing model, or the person without the skin. */
  source: 'schp' | 'person-skin-fallback';
}

export type ClothFolds = Readonly<Record<'fine' | 'coarse', LightCorrection>>;

/**
 * What lies on either side of a matte's edge, small. Mattes are coarser than hair and twigs: how much a pixel on the edge
 * belongs to either side, its own colour tells better.
 */
export interface MatteBorder {
  /** Where something else is to come, and the side that stays. */
  replaced: RgbFrame;
  kept: RgbFrame;
  /** 0..1: how far the two colours are apart, for what each of them varies. */
  clarity: MattePlane;
  /** The matte, so coarse that what lies right beside the edge has some of either side. */
  share: MattePlane;
}

/** A photo's background, small: what the tools for it replace its parts by. */
export interface Backdrop {
  /** Without anything in it, people least of all. */
  plain: RgbFrame;
  /** By how many doublings of its encoded values each place is lifted to the light of the rest. */
  lift: MattePlane;
}

/** Which decode a matte belongs to. Its size is no part of the key: every size shares one matte. */
export interface MatteCacheKeyInput extends Required<RawDecodeOptions> {
  sourcePath: string;
  width: number;
  height: number;
  /** The file's modification time in ms, ":", its size in bytes. */
  fileTag: string;
}

/** How a frame lies on the canvas of the model for selections. */
export interface SamLetterbox {
  scale: number;
  newW: number;
  newH: number;
  origW: number;
  origH: number;
}

/** What the model for selections has read in a photo: a click then finds its thing at once. */
export interface ClickableThings {
  embeddings: Float32Array;
  embeddingDims: number[];
  letterbox: SamLetterbox;
  /** A click on a person means nobody else. */
  faces?: readonly FaceBox[];
}
