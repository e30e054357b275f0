import { compose, scaling } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import type { RgbFrame } from '#shared/pixel-frames';
import type { ProcessParams } from '#shared/process-params';
import { linearFromSrgb } from '#shared/srgb';
import { ownParams, stageEntry } from '#shared/stages';
import { applyAutoColor, type AutoColor } from '../auto-color';
import { shrinkToFit } from '../drag-proxy';
import { identityOf } from '../session/identity';
import { colorStage } from './color';
import { readBeside, type RenderContext } from './stage';

interface Graded {
  key: string;
  rgb: Promise<Float32Array>;
  /** Nobody else's, once it is there. */
  own?: Float32Array;
  /** What the colours before had. */
  spare?: Float32Array;
}

/** By the small picture, as long as the colours stay: a slider of this stage moves without them. */
const graded = new WeakMap<RgbFrame, Graded>();

/** Along its long edge, for a frame that follows the hand: it is small, and gone at once. */
const ENOUGH_FOR_HAND = 160;
const smaller = new WeakMap<RgbFrame, RgbFrame>();

function enoughForHand(picture: RgbFrame): RgbFrame {
  const { rgb, width, height } = picture;
  const small = smaller.get(picture) ?? shrinkToFit(rgb, width, height, ENOUGH_FOR_HAND);
  smaller.set(picture, small);
  return small;
}

/** A small, smooth picture of the whole photo, unedited, with the colours that the frame has got. */
export async function gradedAlong(
  whole: RgbFrame,
  params: Partial<ProcessParams>,
  { placement, photoToBuffer, ...context }: RenderContext,
): Promise<RgbFrame> {
  const picture = context.pass === 'drag' ? enoughForHand(whole) : whole;
  const toBuffer = compose(scaling(picture, UNIT), photoToBuffer);
  const own: RenderContext = {
    ...context,
    rgba: undefined,
    // Nor may its end take the colours from the next one, which may need the same.
    signal: undefined,
    photoToBuffer: scaling(UNIT, picture),
    placement: placement && { ...placement, toFrame: compose(toBuffer, placement.toFrame) },
  };
  const beside = await readBeside({ ...stageEntry('color'), ...colorStage }, params, own);
  const key = JSON.stringify([identityOf(own.autoColor), ownParams('color', params), beside]);
  let known = graded.get(picture);
  if (known?.key !== key) graded.set(picture, (known = grade(picture, params, own, key, known)));
  try {
    return { ...picture, rgb: await known.rgb };
  } catch (error) {
    if (graded.get(picture) === known) graded.delete(picture);
    throw error;
  }
}

function grade(
  picture: RgbFrame,
  params: Partial<ProcessParams>,
  context: RenderContext,
  key: string,
  before?: Graded,
): Graded {
  // Frames under the hand end each other, so nobody looks any more at colours before the last ones. New memory for each
  // would have the garbage collector stop the event loop four times a second.
  const memory = context.pass === 'drag' ? before?.spare : undefined;
  const run = async () => {
    const begun = await withAutoColor(picture, context);
    const frame = { ...picture, rgb: begun, owned: false };
    const { rgb = begun } = await colorStage.run(frame, params, { ...context, takeSpare: () => memory });
    if (rgb !== begun) made.own = rgb;
    return rgb;
  };
  const made: Graded = { key, rgb: run(), spare: before?.own };
  return made;
}

/** By the small picture: it stays while the sliders move. */
const autoColoured = new WeakMap<RgbFrame, { autoColor: AutoColor; rgb: Float32Array }>();

async function withAutoColor(picture: RgbFrame, { autoColor, background }: RenderContext) {
  if (!autoColor) return picture.rgb;
  const known = autoColoured.get(picture);
  if (known?.autoColor === autoColor) return known.rgb;
  const rgb = await applyAutoColor(autoColor, picture, { background });
  autoColoured.set(picture, { autoColor, rgb });
  return rgb;
}

/** Pairs of skin and the same skin reddened, from dark to light. */
const SKIN: RgbFrame = {
  rgb: Float32Array.of(
    ...[0.45, 0.31, 0.24, 0.45, 0.27, 0.22],
    ...[0.68, 0.5, 0.41, 0.68, 0.45, 0.39],
    ...[0.86, 0.7, 0.62, 0.86, 0.65, 0.59],
  ),
  width: 6,
  height: 1,
};
const EVERYWHERE = { data: Float32Array.of(1), width: 1, height: 1 };

/**
 * How much of the differences of colour in skin the grade has left, from 0 to 1. What evens them was found in the photo
 * as it was taken: in black and white it would leave tinted patches. The skin that keeps most tells: of a dark photo
 * that is brightened, none is as light as the others here.
 */
export async function skinColourLeft(
  params: Partial<ProcessParams>,
  context: RenderContext,
): Promise<number> {
  const { person } = context.findings;
  const findings = { ...context.findings, person: person && EVERYWHERE };
  // These two go by a place in the photo, which this skin has not.
  const colours = { ...params, clarity: 0, vignette: 0 };
  const { rgb } = await gradedAlong(SKIN, colours, { ...context, findings });
  const before = differencesOf(SKIN.rgb);
  return Math.min(1, Math.max(...differencesOf(rgb).map((left, pair) => left / before[pair])));
}

function differencesOf(pairs: Float32Array): number[] {
  const stops = Array.from(pairs, (value) => Math.log2(linearFromSrgb(value) + 0.002));
  return [0, 6, 12].map((at) => {
    const [red, green, blue] = [0, 1, 2].map((channel) => stops[at + 3 + channel] - stops[at + channel]);
    return Math.hypot(red - green, blue - green);
  });
}
