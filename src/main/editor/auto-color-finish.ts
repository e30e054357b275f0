import { clamp } from '#shared/clamp';
import { croppedPixelRect } from '#shared/displayed-frame';
import type { CropRect } from '#shared/editor-types';
import type { FaceBox } from '#shared/face-box';
import { jpegLuma } from '#shared/luma';
import type { RgbFrame } from '#shared/pixel-frames';
import { ramp } from '#shared/ramps';
import { linearFromSrgb } from '#shared/srgb';

/**
 * What a good studio gives to every picture once its faults are mended: light, depth, clean colours, and light on the
 * faces. It follows the faces and the light more than what else the frame holds, so that a whole set has one look.
 */
export interface Finish {
  /** The exponent of the midtones; white and black stay. */
  gamma: number;
  /** What lies as a veil over the darkest parts. */
  veil: number;
  /** How far the bright parts keep their place. */
  hold: number;
  /** Below the middle, and above it. */
  contrast: [number, number];
  colour: number;
  skin: SkinOfFaces;
}

interface SkinOfFaces {
  /** In degrees, and as a share of the brightest channel. */
  hue: number;
  strength: number;
  /** In degrees, how much too red it is. */
  flush: number;
  /** More light for its midtones. */
  light: number;
  share: number;
}

interface Face {
  luma: number;
  /** Of it, so much is lost in white. */
  ended: number;
  /** Its bright parts. In good light, dark skin shines as well. */
  top: number;
  hue: number;
  strength: number;
  /** Of its light, as half the logarithm of red by blue. */
  warmth: number;
  weight: number;
}

/** What a closer photo of the same scene would show. */
export const MIDDLE: CropRect = { x: 0.15, y: 0.15, width: 0.7, height: 0.7 };
/** What the middle says of the light counts as well, so that a close and a wide photo of a scene get one look. */
export const withMiddle = (whole: number, middle: number) => (2 * whole + middle) / 3;

/** How colourful a picture is, as the mean distance between the channels. */
export function colourOf(rgb: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < rgb.length; at += 3)
    sum += Math.max(rgb[at], rgb[at + 1], rgb[at + 2]) - Math.min(rgb[at], rgb[at + 1], rgb[at + 2]);
  return (3 * sum) / rgb.length;
}

/** Looks at the corrected photo. */
export function finishFor(seen: RgbFrame, boxes: readonly FaceBox[]): Finish {
  const { mean, tooBright: isAllTooBright, at } = lightIn(seen);
  const middle = lightIn(seen, MIDDLE);
  const tooBright = withMiddle(isAllTooBright, middle.tooBright);
  const hasWhite = ramp(0.8, 0.98, withMiddle(at(0.985), middle.at(0.985)));
  const hasBlack = ramp(0.06, 0.015, withMiddle(at(0.01), middle.at(0.01)));
  const colourful = colourOf(seen.rgb);
  // A night is meant to be dark.
  const day = ramp(0.08, 0.22, mean);

  const { faces, people, mean: face } = seeFaces(seen, boxes);
  // In a bright photo, a dark face is turned away from the light.
  const isDim = ramp(0.6, 0.35, mean) * ramp(0.6, 0.35, face('top'));
  // Before a grey wall, a face alone may have colour.
  const inColour = Math.max(ramp(0.01, 0.05, colourful), people * ramp(0.1, 0.25, face('strength')));

  let gamma = gammaFor(0.45, between(FRAME_LIGHT, mean) - 0.22 * tooBright);
  if (people > 0) {
    const luma = clamp(face('luma'), 0.2, 0.85);
    const more = between(FACE_LIGHT, luma) + 0.035 * isDim - 0.1 * ramp(0.05, 0.7, face('ended'));
    // Fair skin in good light is no fault.
    const most = 1.02 + 0.6 * ramp(0.05, 0.4, face('ended'));
    // Nor does a face in the shade get darker for the sky behind it.
    const less = 0.1 * tooBright * ramp(0.45, 0.65, luma);
    gamma += people * (0.8 + 0.2 * isDim) * (Math.min(most, gammaFor(luma, more - less)) - gamma);
  }
  // Nearly the same for all: a close and a wide frame of a scene are not equally bright.
  const contrast = day * (0.4 + 0.6 * inColour);
  // What has its black and its white already would get hard, and a face in a flash burn.
  const depth = (0.36 + 0.1 * ramp(0.05, 0.2, mean)) * ramp(1.3, 1, gamma) * (1 - 0.6 * hasBlack);
  const hot = Math.max(hasWhite, ...faces.map(({ top, weight: share }) => share * ramp(0.7, 1, top)));
  return {
    // Black and white has its tones for a reason.
    gamma: 1 + (gamma - 1) * (0.4 + 0.6 * inColour),
    hold: 0.7 * hot,
    // Too much light pales the darkest parts as well.
    veil: (0.25 + 0.5 * tooBright) * clamp(at(0.0005) - 0.01, 0, 0.12) * ramp(0.1, 0.6, mean),
    // More light above would bleach a photo that is too bright.
    contrast: [depth * contrast, 0.3 * contrast * (1 - tooBright) * (1 - 0.6 * hot)],
    colour: (0.04 + 0.19 * ramp(0.38, 0.2, colourful) + 0.3 * ramp(0.2, 0.08, colourful)) * inColour,
    skin: {
      hue: face('hue'),
      strength: face('strength'),
      // Beyond that, the light has a colour.
      flush: 0.7 * clamp(15 - face('hue'), 0, 14) * ramp(-20, -5, face('hue')),
      light: 0.1 * isDim,
      share: people * inColour,
    },
  };
}

const LEVELS = 1024;

function lightIn({ rgb, width, height }: RgbFrame, part: CropRect | null = null) {
  const { x, y, width: columns, height: rows } = croppedPixelRect(width, height, part);
  const pixels = columns * rows;
  const levels = new Uint32Array(LEVELS);
  let [sum, white, coloured] = [0, 0, 0];
  for (let row = y; row < y + rows; row++) {
    for (let i = 3 * (row * width + x), end = i + 3 * columns; i < end; i += 3) {
      const [r, g, b] = [rgb[i], rgb[i + 1], rgb[i + 2]];
      const luma = jpegLuma(r, g, b);
      sum += luma;
      if (Math.min(r, g, b) > 0.985) white++;
      // A red flower ends one channel, and has not lost its light.
      else if (Math.max(r, g, b) > 0.985) coloured += ramp(0.3, 0.7, luma);
      levels[Math.min(LEVELS - 1, Math.floor(luma * LEVELS))]++;
    }
  }
  const at = (share: number) => {
    let left = share * pixels;
    return levels.findIndex((count) => (left -= count) < 0) / LEVELS;
  };
  // Light that is too strong leaves much white and much that ends on its way there. A white ground was white before, and
  // a sky around the sun is small.
  const lost = Math.sqrt(white * coloured) / pixels + 0.5 * Math.max(0, coloured / pixels - 0.3);
  const mean = sum / pixels;
  // In a dark picture, a window or the sky may well be white.
  return { mean, tooBright: between(LOST_LIGHT, lost) * ramp(0.4, 0.55, mean), at };
}

type Steps = readonly (readonly [measure: number, answer: number])[];

/**
 * How much lighter the middle tones become, by the mean of all. Ordinary photos get the same: a close and a wide frame
 * of a scene differ in their mean, and belong together.
 */
const FRAME_LIGHT: Steps = [
  [0.08, 0.055],
  [0.2, 0.064],
  [0.68, 0.064],
  [0.84, 0],
];
/** How much too bright a photo is, by the light that it has lost: one answer for a little, be it more or less. */
const LOST_LIGHT: Steps = [
  [0.01, 0],
  [0.04, 0.31],
  [0.08, 0.33],
  [0.2, 1],
];
/** The same for faces. Dark skin is no lack of light. */
const FACE_LIGHT: Steps = [
  [0.42, 0.08],
  [0.6, 0.07],
  [0.74, 0.035],
  [0.82, 0.01],
  [0.95, -0.05],
];

function between(steps: Steps, luma: number): number {
  const next = steps.findIndex(([place]) => place > luma);
  if (next < 1) return steps.at(next)![1];
  const [[from, a], [to, b]] = [steps[next - 1], steps[next]];
  return a + ((b - a) * (luma - from)) / (to - from);
}

const gammaFor = (luma: number, more: number) => Math.log(luma + more) / Math.log(luma);

/**
 * Feet and flowers look like faces now and then, though never surely, nor large; a close-up is a little strange to the
 * detector. What it finds in one frame of a burst and not in the next must count for little.
 */
export function suretyOf({ left, top, right, bottom, score }: FaceBox): number {
  const closeUp = 0.12 * ramp(0.04, 0.12, (right - left) * (bottom - top));
  return ramp(0.65 - closeUp, 0.92 - closeUp, score);
}

/** Whether there are people, and the mean of what their faces show. */
export function seeFaces(seen: RgbFrame, boxes: readonly FaceBox[]) {
  const faces = boxes.map((box) => seeFace(seen, box)).filter(({ weight }) => weight > 0);
  const weight = faces.reduce((sum, face) => sum + face.weight, 0);
  const mean = (key: keyof Face) =>
    faces.reduce((sum, { [key]: value, weight: share }) => sum + value * share, 0) / (weight || 1);
  return { faces, people: Math.min(1, weight), mean };
}

/** The middle of the face, without hair and ground. */
function seeFace({ rgb, width, height }: RgbFrame, box: FaceBox): Face {
  const { left, top, right, bottom } = box;
  const [x, y] = [((left + right) / 2) * width, ((top + bottom) / 2) * height];
  const [rx, ry] = [0.3 * (right - left) * width, 0.32 * (bottom - top) * height];
  const lumas: number[] = [];
  let [red, green, blue, ended] = [0, 0, 0, 0];
  for (let row = Math.max(0, Math.floor(y - ry)); row < Math.min(height, y + ry); row++) {
    for (let column = Math.max(0, Math.floor(x - rx)); column < Math.min(width, x + rx); column++) {
      if (((column + 0.5 - x) / rx) ** 2 + ((row + 0.5 - y) / ry) ** 2 > 1.2) continue;
      const at = 3 * (row * width + column);
      const [r, g, b] = [rgb[at], rgb[at + 1], rgb[at + 2]];
      const luma = jpegLuma(r, g, b);
      lumas.push(luma);
      red += r;
      green += g;
      blue += b;
      // A warm light ends the red of a face that isn't too bright.
      if (r > 0.985 && luma > 0.78) ended++;
    }
  }
  const size = (right - left) * (bottom - top);
  const count = lumas.length;
  if (count === 0) return { luma: 0, ended: 0, top: 0, hue: 0, strength: 0, warmth: 0, weight: 0 };
  lumas.sort((a, b) => a - b);
  const high = Math.max(red, green, blue);
  const low = Math.min(red, green, blue);
  const light = (sum: number) => linearFromSrgb(sum / count) + 0.002;
  return {
    // Without beard and glasses.
    luma: lumas[Math.floor(0.6 * count)],
    ended: ended / count,
    top: lumas[Math.floor(0.95 * count)],
    hue: hueOf(red, green, blue),
    strength: high > 0 ? (high - low) / high : 0,
    warmth: Math.log(light(red) / light(blue)) / 2,
    // No skin is as colourful as a flower.
    weight: suretyOf(box) * ramp(0.0004, 0.005, size) * ramp(0.9, 0.75, high > 0 ? 1 - low / high : 0),
  };
}

/** In degrees, from -60 on, so that skin and lips lie together; grey has none. */
function hueOf(r: number, g: number, b: number): number {
  const high = Math.max(r, g, b);
  const colour = high - Math.min(r, g, b);
  if (colour === 0) return 0;
  if (high === r) return (60 * (g - b)) / colour;
  return high === g ? 120 + (60 * (b - r)) / colour : 240 + (60 * (r - g)) / colour;
}

/** What the finish makes of each colour of a table. */
export function finishTable(table: Float32Array, finish: Finish): Float32Array {
  const { gamma, colour, skin } = finish;
  const tone = toneCurve(finish);
  const isLifted = ramp(1.2, 1, gamma);
  // Skin that has its colour would turn orange.
  const forSkin = 0.35 * (1 - skin.share * ramp(0.25, 0.4, skin.strength));
  const finished = new Float32Array(table.length);
  for (let at = 0; at < table.length; at += 3) {
    const [r, g, b] = [table[at], table[at + 1], table[at + 2]];
    const [high, low] = [Math.max(r, g, b), Math.min(r, g, b)];
    if (high === 0) continue;
    const luma = jpegLuma(r, g, b);
    const strength = (high - low) / high;
    const hue = hueOf(r, g, b);

    // By the channel that is near its end: lighter, evening gold would turn pale, and darker, an orange brown.
    const place = luma + (high - luma) * ramp(0.6, 0.95, high);
    let scale = tone(place) / place;
    // Most colours are no skin, and somebody waits for the table.
    const isWarm = hue > -25 && hue < 62;
    const isSkinTone = isWarm
      ? ramp(-25, 12, hue) * ramp(62, 34, hue) * ramp(0.08, 0.2, strength) * ramp(0.8, 0.65, strength)
      : 0;
    const offFace = Math.abs(hue - skin.hue);
    const isFace =
      offFace < 26
        ? skin.share *
          ramp(26, 12, offFace) *
          ramp(0.05, 0.14, strength) *
          ramp(skin.strength + 0.35, skin.strength + 0.18, strength)
        : 0;
    const isSkin = Math.max(isSkinTone, isFace);
    // Depth is for the ground, not for a face, be it found or not. Nor does that need all the light: its bright parts
    // would get hard.
    const taken = scale < 1 ? 0 : 0.05 + (0.23 + 0.18 * isFace) * ramp(0.85, 0.65, luma);
    scale += (1 - scale) * isSkin * isLifted * (1 - taken);
    // Lighter, a blue sky would turn to turquoise, and grass to neon.
    if (scale > 1 && hue > 50)
      scale += (1 - scale) * 0.6 * ramp(50, 75, hue) * ramp(265, 240, hue) * ramp(0.15, 0.4, strength);
    const grey = luma * scale;
    const lit = grey + isFace * skin.light * 4 * grey * (1 - grey);

    // Colours that are still weak gain most; a wall that is almost grey would take on a tint.
    const weak = ramp(0.8, 0.2, strength) * ramp(0.04, 0.25, strength) * ramp(0.08, 0.45, lit);
    // Cheeks that are red already get no redder.
    const isRed = isFace && isFace * ramp(skin.hue - 4, skin.hue - 13, hue) * ramp(0.2, 0.35, strength);
    const isGrass = ramp(48, 63, hue) * ramp(150, 130, hue) * ramp(0.3, 0.5, strength);
    // With more light, skin would get pinker as well.
    const calm = 1 - Math.max(0, lit / luma - 1) * Math.max(0.5 * isSkin, 0.4 * isGrass);
    // Shadows, haze and a blotchy face turn violet and pink soon.
    const isPink = (hue > 180 ? ramp(235, 260, hue) : ramp(14, 5, hue)) * ramp(0.55, 0.4, strength);
    const gain =
      colour *
      weak *
      (1 - 0.7 * isGrass) *
      (1 - Math.max((1 - forSkin) * Math.max(isSkinTone, isRed), isPink));
    const more = calm * (lit / luma) * (1 + gain - 0.1 * isRed);
    const used = (more * (high - luma)) / (1 - lit + 1e-6);
    const share = used > 0 ? (more * softEnd(used, (high - luma) / (1 - luma + 1e-6))) / used : more;
    // A flash makes faces red, and cheeks most; lips are more colourful.
    const cheek =
      isFace &&
      0.35 * Math.max(0, skin.hue - 3 - hue) * ramp(skin.strength + 0.2, skin.strength + 0.1, strength);
    const green = (isFace * (skin.flush + cheek) * (high - low) * share) / 60;
    const light = lit - jpegLuma(0, green, 0);
    finished[at] = clamp(light + (r - luma) * share, 0, 1);
    finished[at + 1] = clamp(light + (g - luma) * share + green, 0, 1);
    finished[at + 2] = clamp(light + (b - luma) * share, 0, 1);
  }
  return finished;
}

function toneCurve({ gamma, veil, hold, contrast: [below, above] }: Finish): (value: number) => number {
  const steps = 256;
  const curve = Float32Array.from({ length: steps + 2 }, (_, i) => {
    const clear = Math.max(0, Math.min(1, i / steps) - veil) / (1 - veil);
    // A black suit stays black: lighter, it would turn purple.
    const share = gamma < 1 ? ((1.06 * clear) / (clear + 0.06)) * (1 - hold * ramp(0.65, 0.95, clear)) : 1;
    const lit = clear + (clear ** gamma - clear) * share;
    return lit + 2.6 * (lit < 0.42 ? below : above) * lit * (1 - lit) * (lit - 0.42);
  });
  return (value) => {
    const node = Math.floor(value * steps);
    return curve[node] + (curve[node + 1] - curve[node]) * (value * steps - node);
  };
}

/** Of the room that a colour has up to white, never all, unless it had used that before. */
function softEnd(used: number, before: number): number {
  const free = clamp(before, 0.7, 1);
  return used <= free ? used : free + (1 - free) * (1 - Math.exp((free - used) / (1 - free + 1e-6)));
}
