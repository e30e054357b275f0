import type { AffineMap } from '#shared/affine-map';
import type { DecodedPreview, RawSourceMeta } from '#shared/decode-types';
import type { RawDenoiseMode, RawWbMode } from '#shared/editor-types';
import type { ColorGradeOptions, FramePlacement } from '#shared/color-grade-types';
import type { ColorRangeMask, LinearMask, LuminanceRangeMask, RadialMask } from '#shared/local-adjustment';
import type { LightCorrection } from '#shared/light-correction';
import type { MatteBorder, MattePlane, PersonParts } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { BackgroundBlend, ProcessParams } from '#shared/process-params';
import type { Rect, Size } from '#shared/rect';

/** The edit that leaves a picture as it is; a new record each time. */
export function defaultProcessParams(): ProcessParams;

/** The application's that it was built for. */
export const version: string;
export function hasLibRaw(): boolean;
export function hasLensfun(): boolean;

/** How many lenses Lensfun's database knows, or "database not found". The first call reads it. */
export function lensfunDetail(): Promise<string>;

export interface FrameWorkOptions {
  /**
   * A frame of the same size that nobody needs any more, to be written over and answered. It spares a drag the
   * fresh memory, which costs more than the grade.
   */
  into?: Float32Array;
  /** Ends the work early; the promise then rejects with the signal's reason, by default an `AbortError`. */
  signal?: AbortSignal;
  /** For what nobody watches: it gives way to all other work of the machine. */
  background?: boolean;
}

/** Works on the calling thread and answers the pixels themselves. For small frames, and for who can't wait. */
export interface AtOnce extends Pick<FrameWorkOptions, 'into'> {
  atOnce: true;
}

/** A style look for one frame. Its arrays are read in place, like the frame. */
export interface GradeLook {
  /** `styleLutSize`³ encoded colours for encoded ones, within 0..1, the red index running fastest. */
  styleLutData: Float32Array;
  styleLutSize: number;
  /** 0..1: how much of it shows. */
  strength: number;
  /** 0..1: how much colour is taken away before: greys that are blended in leave some up to full strength. */
  greyness?: number;
  /** The same as the strength where the mask, which covers the whole photo, shows people. */
  personStrength?: number;
  personMask?: MattePlane;
}

/** Where a local layer acts. One of its sources says it. */
export interface LayerMask {
  /** 0..1: how much of the layer shows where the mask is full. */
  opacity: number;
  /** Over the whole photo. */
  plane?: MattePlane;
  /** It acts where the plane doesn't. */
  inverted?: boolean;
  gradient?: LinearMask | RadialMask;
  /** One byte for each pixel of the frame itself. */
  pixels?: Uint8Array;
}

/** How light the large forms of a whole photo are, for each cell. The samples are those of `framePicture`. */
export function findLargeForms(
  samples: Uint8Array | Uint16Array | Float32Array,
  width: number,
  height: number,
  columns: number,
  rows: number,
): Promise<Float32Array>;

export interface ColorGradeBundleOptions
  extends FrameWorkOptions, Pick<ColorGradeOptions, 'placement' | 'photoToBuffer'> {
  /** Without them, and without cells to look for them in, clarity goes by what lies near a pixel. */
  forms?: ColorGradeOptions['forms'];
  /** So many are found in the frame itself. */
  formCells?: Size;
  look?: GradeLook;
  /** Keeps the AI's moves of the hue bands away from what was bright before the grade. */
  avoidBright?: boolean;
  /** What of the bands' moves the AI has proposed. Without it, all of them are guarded as its own. */
  aiBands?: Pick<ProcessParams, 'hslBandSaturation' | 'hslBandLightness'> | null;
}

/**
 * Grades a frame of interleaved, sRGB-encoded RGB floats into a new one, or answers the very buffer it was
 * given if the parameters leave the picture as it is. The input is read in place: until the promise settles,
 * it must be neither changed nor transferred. It may also be a picture as decoded, with the samples of `framePicture`;
 * and given bytes to write to, four a pixel, it fills them as `quantizeRgba` would. For a large photo, both spare the
 * memory of a frame.
 */
export function processColorGradeBundle<Into extends Float32Array | Uint8ClampedArray = Float32Array>(
  samples: Float32Array | Uint8Array | Uint16Array,
  width: number,
  height: number,
  params: Partial<ProcessParams>,
  options?: Omit<ColorGradeBundleOptions, 'into'> & { into?: Into },
): Promise<Into>;

/** Only the first layer's grade may look around a pixel. */
export interface LayerGrade {
  params: Partial<ProcessParams>;
  mask: LayerMask;
}

/** Mixes each layer's grade in where its mask says, all in one pass over the pixels. */
export function gradeLayers(
  rgb: Float32Array,
  width: number,
  height: number,
  layers: readonly LayerGrade[],
  options?: FrameWorkOptions & Pick<ColorGradeOptions, 'placement' | 'photoToBuffer'>,
): Promise<Float32Array>;

/** Bends a frame about its centre, positive strengths to the barrel form. With 0 it answers the buffer given. */
export function distortLens(
  rgb: Float32Array,
  width: number,
  height: number,
  strength: number,
  options?: FrameWorkOptions & Pick<ColorGradeOptions, 'placement' | 'photoToBuffer'>,
): Promise<Float32Array>;

export function distortLens(
  rgb: Float32Array,
  width: number,
  height: number,
  strength: number,
  options: AtOnce & Pick<ColorGradeOptions, 'placement' | 'photoToBuffer'>,
): Float32Array;

/** How one part of a photo is bent: on a grid over it, how far from each place lies what shows there. */
export interface WarpField {
  /** From fractions of the whole photo to the grid's columns and rows, whose first vertex lies at (0, 0). */
  photoToGrid: AffineMap;
  columns: number;
  rows: number;
  /** For each vertex x and y, in fractions of the whole photo. Between vertices they go over evenly. */
  offsets: Float32Array;
  /**
   * Makes it a layer, which is bent by itself and blended over the frame: for each vertex how much of it shows, and
   * how much the place is its own where layers overlap. All fields of a call are layers, or none is.
   */
  blend?: Float32Array;
}

/** Streaks about a point of the frame, in its pixels. */
export interface RadialBlur {
  /** Along the rays from the point, not along circles. */
  zoom: boolean;
  x: number;
  y: number;
  /** From one end of a streak to the other: radians, or the logarithm of the distances' ratio. */
  span: number;
}

/** Answers the buffer given if the blur has no span. */
export function blurRadially(
  rgb: Float32Array,
  width: number,
  height: number,
  blur: RadialBlur,
  options?: FrameWorkOptions,
): Promise<Float32Array>;
export function blurRadially(
  rgb: Float32Array,
  width: number,
  height: number,
  blur: RadialBlur,
  options: AtOnce,
): Float32Array;

/** Mixes an adjusted frame in where the mask says, in linear light. `into` may be either frame. */
export function mixLayer(
  rgb: Float32Array,
  width: number,
  height: number,
  adjusted: Float32Array,
  options: PhotoWorkOptions & { layer: LayerMask },
): Promise<Float32Array>;
export function mixLayer(
  rgb: Float32Array,
  width: number,
  height: number,
  adjusted: Float32Array,
  options: AtOnce & Pick<ColorGradeOptions, 'photoToBuffer'> & { layer: LayerMask },
): Float32Array;

/**
 * Bends a frame where the fields lie, and copies it elsewhere: their borders should lie still. Where fields overlap,
 * their offsets add up. Answers the buffer given if no field reaches into it.
 */
export function warpFrame(
  rgb: Float32Array,
  width: number,
  height: number,
  fields: readonly WarpField[],
  options?: FrameWorkOptions & Pick<ColorGradeOptions, 'photoToBuffer'>,
): Promise<Float32Array>;

export function warpFrame(
  rgb: Float32Array,
  width: number,
  height: number,
  fields: readonly WarpField[],
  options: AtOnce & Pick<ColorGradeOptions, 'photoToBuffer'>,
): Float32Array;

/** Of an operation on each pixel by itself: `into` may be its own frame. */
export interface PhotoWorkOptions extends FrameWorkOptions, Pick<ColorGradeOptions, 'photoToBuffer'> {}

/** A correction as far as a frame takes it. */
export interface CorrectionShare {
  correction: LightCorrection;
  /** 1 for all of it. */
  strength: number;
  /** Where it counts; it covers the whole photo. */
  mask?: MattePlane;
}

export interface CorrectionOptions {
  /** What is in the frame already. Where it took away the same, only the rest is left to do. */
  earlier?: readonly CorrectionShare[];
  /** How far it may change colours, not light alone: 1 unless told. */
  colour?: number;
}

/** Answers the buffer given if nothing is to change. */
export function correctLight(
  rgb: Float32Array,
  width: number,
  height: number,
  corrections: readonly CorrectionShare[],
  options?: PhotoWorkOptions & CorrectionOptions,
): Promise<Float32Array>;

export function correctLight(
  rgb: Float32Array,
  width: number,
  height: number,
  corrections: readonly CorrectionShare[],
  options: AtOnce & Pick<ColorGradeOptions, 'photoToBuffer'> & CorrectionOptions,
): Float32Array;

/** What led from one picture of a whole photo to another, where the mask counts. */
export function correctionBetween(
  before: Float32Array,
  after: Float32Array,
  width: number,
  height: number,
  mask?: MattePlane,
): Promise<LightCorrection>;

/**
 * A coarse mask of a whole photo, brought to the edges in this picture of it. With a reach, in pixels, the mask tells how
 * likely each place belongs to it: what is certain leads the rest.
 */
export function refineMask(
  rgb: Float32Array,
  width: number,
  height: number,
  mask: MattePlane,
  likelihoodReach?: number,
): Promise<MattePlane>;

/** What stands before a sky: leaves and hair between which it shows, and what can't be seen through. */
export interface BeforeSky {
  loose: MattePlane;
  strands?: MattePlane;
  solid?: MattePlane;
}

/** A coarse mask of the sky, with all that shows of it at its edges and between leaves. */
export function seeThrough(
  rgb: Float32Array,
  width: number,
  height: number,
  sky: MattePlane,
  before: BeforeSky,
): Promise<MattePlane>;

/** People strand by strand, from the coarse masks of them. */
export function cutOutPeople(
  rgb: Float32Array,
  width: number,
  height: number,
  parts: PersonParts,
): Promise<MattePlane>;

/** One face as a face tool looks at it. All places but the area are in the patch's cells. */
export interface FacePatch {
  /** Whole pixels of the frame. */
  area: Rect;
  /** At most one for each pixel. */
  columns: number;
  rows: number;
  /** The most stops by which light may change. */
  range: number;
  /** Where there is skin; it covers the whole photo. */
  skin: MattePlane;
  /** The face's width. */
  face: number;
  /**
   * Lines that stay as they are: x and y of both ends, how far from it nothing changes, and from where on all does.
   */
  marks: Float32Array;
  /** What lies below each eye, as an ellipse: x, y, its half axes, and the cosine and sine of the first one's angle. */
  eyes: Float32Array;
}
export type FaceTool = 'shine' | 'darkCircles' | 'neck';

/** What a face tool changes in a whole photo, patch by patch. */
export function findFaceLight(
  tool: FaceTool,
  rgb: Float32Array,
  width: number,
  height: number,
  patches: readonly FacePatch[],
): Promise<LightCorrection[]>;
export function findFaceLight(
  tool: FaceTool,
  rgb: Float32Array,
  width: number,
  height: number,
  patches: readonly FacePatch[],
  options: AtOnce,
): LightCorrection[];

export interface SkinTone {
  /** 0..1, like `rosy`. */
  whiten: number;
  rosy: number;
  /** Where there is skin; it covers the whole photo. */
  skin: MattePlane;
}

/** Lightens skin and gives it colour. */
export function toneSkin(
  rgb: Float32Array,
  width: number,
  height: number,
  tone: SkinTone,
  options?: PhotoWorkOptions,
): Promise<Float32Array>;

/** Garments in a whole photo, as the search for folds looks at them. */
export interface ClothPatch {
  /** Whole pixels of the frame. */
  area: Rect;
  /** At most one for each pixel. */
  columns: number;
  rows: number;
  cloth: MattePlane;
  /** How wide the folds are, in cells: what is finer than the first or broader than the second stays. */
  finest: number;
  broadest: number;
}

/** What smooths the folds in it. */
export function findClothFolds(
  rgb: Float32Array,
  width: number,
  height: number,
  patch: ClothPatch,
): Promise<LightCorrection>;
export function findClothFolds(
  rgb: Float32Array,
  width: number,
  height: number,
  patch: ClothPatch,
  options: AtOnce,
): LightCorrection;

/**
 * What happens behind people and in the sky, in this order; what is left out stays. Strengths go from 0 to 1, colours
 * are sRGB-encoded. All planes cover the whole photo.
 */
export interface BackgroundEdit {
  /** For the first three. */
  person?: MattePlane;
  /** The same strand by strand; without it, `person` serves. */
  cutOut?: MattePlane;
  /** Towards the background without anything in it, as it looks in this frame; of its details only the grain stays. */
  cleanup?: { strength: number; plain: RgbFrame };
  /** `lift` tells by how many doublings of its encoded values each place is lifted to the light of the rest. */
  evenLight?: { strength: number; lift: MattePlane };
  fill?: {
    opacity: number;
    colour: readonly number[];
    blend: BackgroundBlend;
    border?: MatteBorder;
    /** People with the softest edge, which lies within them, and how much of that softness is wanted. */
    softPerson?: MattePlane;
    feather: number;
  };
  /**
   * From the top colour to the bottom one; `down` tells how far along a place lies: shares of its fractions across and
   * down the photo, and a start.
   */
  sky?: {
    coverage: number;
    matte: MattePlane;
    border?: MatteBorder;
    top: readonly number[];
    bottom: readonly number[];
    down: Readonly<Record<'x' | 'y' | 'start', number>>;
  };
}

type BackgroundOptions = Pick<ColorGradeOptions, 'photoToBuffer'>;

export function changeBackground(
  rgb: Float32Array,
  width: number,
  height: number,
  edit: BackgroundEdit,
  options: AtOnce & BackgroundOptions,
): Float32Array;
export function changeBackground(
  rgb: Float32Array,
  width: number,
  height: number,
  edit: BackgroundEdit,
  options?: FrameWorkOptions & BackgroundOptions,
): Promise<Float32Array>;

export interface FramingOptions {
  into?: Float32Array;
  /** Beyond its edges a picture is black, or mirrored: for what will be bent, so that nothing black comes in. */
  mirrored?: boolean;
}

/**
 * The part of a picture that the placement shows, as floats from 0 to 1; without one, the whole picture. The
 * samples, three a pixel, are read in place.
 */
export function framePicture(
  samples: Uint8Array | Uint16Array | Float32Array,
  width: number,
  height: number,
  placement: FramePlacement | undefined,
  options: AtOnce & FramingOptions,
): Float32Array;
export function framePicture(
  samples: Uint8Array | Uint16Array | Float32Array,
  width: number,
  height: number,
  placement?: FramePlacement,
  options?: FramingOptions,
): Promise<Float32Array>;

/** Fills `bytes` as `quantizeSrgbF32ToRgba8` does, or leaves the alpha out where there are three for a pixel. */
export function quantizeRgba<Bytes extends Uint8ClampedArray | Uint8Array>(
  rgb: Float32Array,
  bytes: Bytes,
): Promise<Bytes>;

/** Fills `packed`, which has the packed length, for `unpackFrame`. */
export function packFrame(
  rgba: Uint8ClampedArray,
  width: number,
  height: number,
  packed: Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer>;

/**
 * A picture of three or four bytes a pixel in about half as many, without loss, for `unpackPixels`. They are written to
 * the given memory, if there is room.
 */
export function packPixels(
  pixels: Uint8Array | Uint8ClampedArray,
  width: number,
  height: number,
  memory?: ArrayBuffer,
): Promise<Uint8Array<ArrayBuffer>>;

/** Fills a byte for each pixel of the frame, 255 for those that the range means. */
export function maskRange<Mask extends Uint8Array>(
  rgb: Float32Array,
  mask: Mask,
  range: ColorRangeMask | LuminanceRangeMask,
): Promise<Mask>;
export function maskRange<Mask extends Uint8Array>(
  rgb: Float32Array,
  mask: Mask,
  range: ColorRangeMask | LuminanceRangeMask,
  options: { atOnce: true },
): Mask;

export interface StrokeLine {
  /** Fractions of the photo, two for each point. */
  points: Float32Array;
  count: number;
  /** Of the photo's shorter edge. */
  radius: number;
  erase: boolean;
}

/** Draws brush strokes over whatever the plane held, one after the other. It stands for the whole photo. */
export function drawStrokes(
  strokes: readonly StrokeLine[],
  plane: Float32Array,
  width: number,
  height: number,
): Promise<Float32Array>;
export function drawStrokes(
  strokes: readonly StrokeLine[],
  plane: Float32Array,
  width: number,
  height: number,
  options: { atOnce: true },
): Float32Array;

/** A frame of another size, each of its pixels the mean of the area it covers; at once, in a few milliseconds. */
export function shrinkFrame(
  rgb: Float32Array,
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
): Float32Array;

/** The same of a picture as decoded, or of an area in it, beside other work: its samples are those of `framePicture`. */
export function shrinkPicture(
  samples: Uint8Array | Uint16Array | Float32Array,
  width: number,
  height: number,
  targetWidth: number,
  targetHeight: number,
  into?: Float32Array,
  area?: Rect,
): Promise<Float32Array>;

/**
 * How much detail a picture has: for each whole square of 16 × 16 pixels, row by row, its luminance (the mean), the
 * share of it that is white, and the mean squares of what changes over about 1, 2 and 4 pixels. The samples are those
 * of `framePicture`.
 */
export function measureDetail(
  samples: Uint8Array | Uint16Array | Float32Array,
  width: number,
  height: number,
): Promise<Float32Array>;

/** Of any content. Filling it costs a large picture far less than filling a plain new array. */
export function newFrame(length: number): Float32Array<ArrayBuffer>;

/** At once: the garbage collector of an idle process may come minutes later. All views of it are empty then. */
export function freeMemory(memory: ArrayBuffer): void;

/** The main picture of a HEIF file as an uncompressed TIFF, upright and with its colour profile. */
export function readHeif(path: string): Promise<Buffer>;
/** Its size, without decoding it. */
export function heifSize(path: string): Promise<{ width: number; height: number }>;

/** What the camera's file tells, whatever is made of it. */
export type RawFileFacts = Pick<
  RawSourceMeta,
  | 'make'
  | 'model'
  | 'lensMake'
  | 'lensModel'
  | 'iso'
  | 'shutter'
  | 'aperture'
  | 'focalMm'
  | 'rawWidth'
  | 'rawHeight'
  | 'wbAsShot'
  | 'availableWbModes'
  | 'asShotKelvin'
>;

export function readRawPreview(path: string): Promise<{
  facts: RawFileFacts;
  /** The camera's own JPEG, stored as the sensor saw it. */
  jpeg: Buffer | null;
  /** As in EXIF. */
  orientation: number;
}>;

export interface DevelopRawOptions {
  /** 0 for the sensor's own size. */
  maxLongEdge: number;
  wbMode: RawWbMode;
  lensCorrect: boolean;
  denoiseMode: RawDenoiseMode;
  /** From the mode's white balance: mired that the light is taken to be colder. */
  miredShift: number;
  /** The distance in CIE 1960 coordinates that it is taken to be greener. */
  greenShift: number;
  /** Guess what clipped colours were, before they are blended into white. */
  rebuildHighlights: boolean;
  /** The camera's own picture, small, as RGB bytes: the development takes its brightness and colourfulness. */
  cameraPicture?: Promise<Uint8Array | undefined>;
}

/** Develops the sensor's data, upright and sRGB-encoded. Same values, same pixels. */
export function developRaw(path: string, options: DevelopRawOptions): Promise<DecodedPreview>;
