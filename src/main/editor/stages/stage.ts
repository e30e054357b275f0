import type { PhotoWorkOptions } from '#pellux-native';
import { scaling, type AffineMap } from '#shared/affine-map';
import type { ColorGradeOptions } from '#shared/color-grade-types';
import { UNIT } from '#shared/displayed-frame';
import type { Findings } from '#shared/findings';
import type { RgbFrame } from '#shared/pixel-frames';
import type { PreviewPass } from '#shared/portrait-geometry-protocol';
import type { GradeToRgbaMetrics } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import type { Rect, Size } from '#shared/rect';
import type { ReshapeEngineBinding } from '#shared/reshape-engine';
import type { StageEntry } from '#shared/stages';
import type { AutoColor } from '../auto-color';
import { identityOf } from '../session/identity';
import { AS_FOUND, type Carry, type Warp } from './carry';

export type Rgba = Uint8ClampedArray<ArrayBuffer>;

/** What a render knows of its picture beside the pixels; a stage that misses its part leaves the picture as is. */
export interface RenderContext extends Omit<ColorGradeOptions, 'personMask'> {
  pass?: PreviewPass;
  reshapeEngine?: ReshapeEngineBinding | null;
  /** On the whole photo. To where they lie by now, `carry` takes them; from there, `photoToBuffer`. */
  findings: Findings;
  carry: Carry;
  /** The picture has it before the first stage; small pictures of the photo don't. */
  autoColor?: AutoColor | null;
  /** From fractions of the whole photo to the buffer's pixels, whatever part of it the buffer shows. */
  photoToBuffer: AffineMap;
  /** Ends a render that nobody waits for any more. */
  signal?: AbortSignal;
  /** Gives way to all other work of the machine. */
  background?: boolean;
  /** For the finished picture: the last stage at work may write it there, in place of a frame. */
  rgba?: Rgba;
  /** Memory as large as the stage's frame, which nobody needs any more: fresh memory is dearer than a grade. */
  takeSpare?(frame: Float32Array): Float32Array | undefined;
  /** A frame of its own that a stage needs no more. What it answers is given back by others. */
  giveBack?(frame: Float32Array): void;
}

/** Of a buffer that shows a whole photo, in which nothing was found. */
export const wholePhoto = (buffer: Size): Pick<RenderContext, 'findings' | 'carry' | 'photoToBuffer'> => ({
  findings: {},
  carry: AS_FOUND,
  photoToBuffer: scaling(UNIT, buffer),
});

export interface StageFrame extends RgbFrame {
  /**
   * Nobody else holds these pixels: they may be written over or handed to another thread. All others are
   * somebody's decode or cache and stay as they are.
   */
  owned: boolean;
}

/** What a stage has changed, and what it lacked. */
export interface StageResult {
  /** Absent where it left the picture as it is. */
  rgb?: Float32Array;
  /** The context's `rgba`, once it holds the finished picture. */
  pixels?: Rgba;
  /** When things are no longer where they were: the findings follow, for all later stages. */
  warp?: Warp;
  /** By the names of the metrics record. All time that is not told here counts under the stage's own name. */
  metrics?: Partial<GradeToRgbaMetrics>;
  /** For the user, when a part of the edit could not be applied. */
  warning?: string | null;
  /**
   * For the user, each part of the edit that lacked what it works with. On the screen that is often on its way, in a
   * file it is final.
   */
  lacked?: readonly string[];
}

/** What one step of the edit does to pixels, be they for the screen, for a tile or for a file. */
export interface Stage {
  /**
   * How many pixels of the frame it looks beyond the one that it writes, wherever that is or in this part of the buffer;
   * `Infinity` if it needs the whole frame.
   */
  reach(params: Partial<ProcessParams>, context: RenderContext, part?: Rect): number;
  /**
   * It brings in what lay beside the frame, since it moves things, or goes by it: whoever renders a part adds its reach
   * around it.
   */
  looksBeside?(params: Partial<ProcessParams>): boolean;
  /** On what its output depends beside its frame, its own parameters and the findings that it needs. */
  reads?(params: Partial<ProcessParams>, context: RenderContext): unknown;
  /** Begins what needs no pixels, while earlier stages are at work. */
  prepare?(params: Partial<ProcessParams>, context: RenderContext): void;
  /** For the user, who would wait for it: what can't be done since the photo shows none of it. */
  inVain?(params: Partial<ProcessParams>, findings: Findings): string | null;
  /** For the user, when nothing that it works on is in the picture, as if it had lacked that. */
  withoutSubject?: string;
  run(frame: StageFrame, params: Partial<ProcessParams>, context: RenderContext): Promise<StageResult>;
}

/** What a stage works with beside its frame and its own parameters. */
export async function readBeside(
  stage: StageEntry & Stage,
  params: Partial<ProcessParams>,
  context: RenderContext,
): Promise<unknown[]> {
  const findings = stage.needs(params).map((name) => identityOf(context.findings[name]));
  return [findings, await stage.reads?.(params, context)];
}

/** The whole photo's size in the buffer's pixels. */
export const photoIn = ({ a, b, c, d }: RenderContext['photoToBuffer']): Size => ({
  width: Math.hypot(a, b),
  height: Math.hypot(c, d),
});

/** The engine reads four pixels in a row for one between them. */
export const INTERPOLATION = 2;

/** For an operation on each pixel by itself: it writes over the stage's own frame, or else into memory at hand. */
export const inPlace = (
  { rgb, owned }: StageFrame,
  { photoToBuffer, signal, background, takeSpare }: RenderContext,
): PhotoWorkOptions => ({ photoToBuffer, signal, background, into: owned ? rgb : takeSpare?.(rgb) });

export const LACKED_SKIN = '美颜未生效：遮罩不可用';

/** What a skin tool answers without what it looked for: null where the skin that is there needs nothing. */
export const withoutSkin = ({ skin }: Findings, found: object | null | undefined): StageResult =>
  skin && found === null ? {} : { lacked: [LACKED_SKIN] };
