import { deltaE00, rgbToLab } from '#shared/cie-lab';
import { clamp } from '#shared/clamp';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { Point, Rect } from '#shared/rect';

// Where a face's contour has moved inward, the warp brings in what lay beyond it. Where that falls short, the old edge
// would show beside the new one: this paints over it. It is off in the product, where the warp alone does the work.

/** The face's contour before the warp and after it; point by point, they are the two ends of a spoke. */
export interface VacancyContour {
  before: readonly Point[];
  after: readonly Point[];
}

export interface VacancyFillOptions {
  /** A spoke that moves less leaves nothing behind. */
  minSpokeDispPx?: number;
  /** How many spokes away a donor may be borrowed. */
  maxStripPropagate?: number;
  /** 1 for each spoke that is left alone. */
  disabledSpokes?: ArrayLike<number>;
  /** 1 for each spoke beyond which there is background, whatever the masks say. */
  forceBgSpokes?: ArrayLike<number>;
  /** Refuses a background that stands out from its own surroundings. */
  visibilityGate?: boolean;
  plateRejectDeltaE?: number;
  /** Donors nearer to the old edge than this are part of it. */
  edgeClearancePx?: number;
  personMask?: MattePlane;
  skinMask?: MattePlane;
  imageWidth?: number;
  imageHeight?: number;
  personBgHi?: number;
  skinLo?: number;
}

interface Frame {
  rgb: Float32Array;
  width: number;
  height: number;
}
type Colour = readonly [number, number, number];

export const VACANCY_DONOR_NONE = 0;
export const VACANCY_DONOR_BG = 1;
export const VACANCY_DONOR_SKIN = 2;

const PLATE_ACCEPT_DELTA_E = 1.5;
/** So many pixels in a row make a donor. */
const DONOR_PIXELS = 3;

/** To the nearest point of a line between two points. */
function distanceTo(from: Point, to: Point, { x, y }: Point): number {
  const way = { x: to.x - from.x, y: to.y - from.y };
  const square = way.x ** 2 + way.y ** 2 || 1;
  const t = clamp(((x - from.x) * way.x + (y - from.y) * way.y) / square, 0, 1);
  return Math.hypot(x - from.x - t * way.x, y - from.y - t * way.y);
}

export function pointInPolyline({ x, y }: Point, ring: readonly Point[]): boolean {
  let inside = false;
  ring.forEach((from, i) => {
    const to = ring[(i + 1) % ring.length];
    if (from.y > y !== to.y > y && x < from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x))
      inside = !inside;
  });
  return inside;
}

/** How deep a place lies inside a ring; below 0 outside. */
function depthIn(ring: readonly Point[], place: Point): number {
  const away = Math.min(...ring.map((from, i) => distanceTo(from, ring[(i + 1) % ring.length], place)));
  return pointInPolyline(place, ring) ? away : -away;
}

/** 1 between the two contours, 0 elsewhere, with an edge as soft as the feather is wide. */
export function vacancyWeightAt(place: Point, { before, after }: VacancyContour, featherPx: number): number {
  const depth = Math.min(depthIn(before, place), -depthIn(after, place));
  return clamp(0.5 + depth / featherPx, 0, 1);
}

const travelOf = ({ before, after }: VacancyContour, spoke: number) =>
  Math.hypot(after[spoke].x - before[spoke].x, after[spoke].y - before[spoke].y);

function spokeAt({ before, after }: VacancyContour, place: Point): number {
  const distances = before.map((from, i) => distanceTo(from, after[i], place));
  return distances.indexOf(Math.min(...distances));
}

const travelWeight = (travel: number, least: number) =>
  travel <= least ? 0 : clamp((travel - least) / Math.max(least, 1), 0, 1);

export const spokeTravelWeightAt = (place: Point, contour: VacancyContour, minTravelPx: number): number =>
  travelWeight(travelOf(contour, spokeAt(contour, place)), minTravelPx);

const outward = (centre: Point, { x, y }: Point): Point => {
  const length = Math.hypot(x - centre.x, y - centre.y) || 1;
  return { x: (x - centre.x) / length, y: (y - centre.y) / length };
};
const along = ({ x, y }: Point, way: Point, distance: number): Point => ({
  x: x + distance * way.x,
  y: y + distance * way.y,
});

/** Both contours moved outward by the same way for each spoke, so that the old edge's own fringe is covered. */
export function expandPairedContours({ before, after }: VacancyContour, centre: Point, padPx: number) {
  const ways = before.map((point) => outward(centre, point));
  const move = (ring: readonly Point[]) => ring.map((point, i) => along(point, ways[i], padPx));
  return { before: move(before), after: move(after) };
}

const maskAt = (mask: MattePlane | undefined, { x, y }: Point, options: VacancyFillOptions) =>
  mask && planeValueAt(mask, x / (options.imageWidth ?? 1), y / (options.imageHeight ?? 1));

/** What lies beyond a spoke: background, the person's skin, or what nobody may copy, such as hair and collar. */
export function classifyVacancySpokeClass(spoke: Point, centre: Point, options: VacancyFillOptions): number {
  const beyond = along(spoke, outward(centre, spoke), 3);
  const person = maskAt(options.personMask, beyond, options) ?? 0;
  if (person <= (options.personBgHi ?? 0.22)) return VACANCY_DONOR_BG;
  const skin = maskAt(options.skinMask, beyond, options) ?? 0;
  return skin >= (options.skinLo ?? 0.28) ? VACANCY_DONOR_SKIN : VACANCY_DONOR_NONE;
}

/** The mean of the first acceptable pixels on a way; null without any. */
function firstColours(
  { rgb, width, height }: Frame,
  start: Point,
  way: Point,
  [from, to]: [number, number],
  accepts: (place: Point, colour: Colour) => boolean,
): Colour | null {
  const found: Colour[] = [];
  for (let distance = from; distance <= to && found.length < DONOR_PIXELS; distance++) {
    const place = along(start, way, distance);
    const [x, y] = [Math.floor(place.x), Math.floor(place.y)];
    if (x < 0 || y < 0 || x >= width || y >= height) break;
    const at = 3 * (y * width + x);
    const colour: Colour = [rgb[at], rgb[at + 1], rgb[at + 2]];
    if (accepts(place, colour)) found.push(colour);
  }
  if (found.length === 0) return null;
  const mean = (channel: 0 | 1 | 2) => found.reduce((sum, colour) => sum + colour[channel], 0) / found.length;
  return [mean(0), mean(1), mean(2)];
}

/** The background beyond the old edge, as seen from the face's centre through the place. */
export function sampleVacancyBackground(
  source: Frame,
  place: Point,
  centre: Point,
  { before }: VacancyContour,
  walkPx: number,
  options: VacancyFillOptions = {},
): Colour | null {
  const way = outward(centre, place);
  let edge = 0;
  while (edge < walkPx && pointInPolyline(along(place, way, edge), before)) edge += 0.5;
  return firstColours(source, place, way, [edge + (options.edgeClearancePx ?? 1), walkPx], (at) => {
    const person = maskAt(options.personMask, at, options) ?? 0;
    return person <= (options.personBgHi ?? 0.22);
  });
}

/** A white backdrop is no skin, whatever the masks say. */
const isStudioWhite = (colour: Colour) =>
  Math.min(...colour) > 0.82 && Math.max(...colour) - Math.min(...colour) < 0.08;

export const sampleVacancySkinDonor = (
  source: Frame,
  place: Point,
  way: Point,
  walkPx: number,
  edgeClearancePx: number,
  options: VacancyFillOptions,
): Colour | null =>
  firstColours(
    source,
    place,
    way,
    [edgeClearancePx, walkPx],
    (at, colour) =>
      !isStudioWhite(colour) &&
      (maskAt(options.personMask, at, options) ?? 0) > (options.personBgHi ?? 0.22) &&
      (maskAt(options.skinMask, at, options) ?? 0) >= (options.skinLo ?? 0.28),
  );

/** Less of a background that differs from what lies around it: it would look foreign beside the cheek. */
export function vacancyPlateVisibilityWeight(
  plate: Colour,
  reference: Colour,
  rejectDeltaE: number,
  acceptDeltaE: number,
): number {
  const lab = ([r, g, b]: Colour) => rgbToLab(255 * r, 255 * g, 255 * b);
  const difference = deltaE00(lab(plate), lab(reference));
  return clamp((rejectDeltaE - difference) / (rejectDeltaE - acceptDeltaE), 0, 1);
}

interface Donor {
  colour: Colour;
  weight: number;
}

/** Paints the band that the contour has left, within the region. Answers how many pixels it changed. */
export function applyVacancyNarrowbandFill(
  output: Frame,
  source: Frame,
  region: Rect,
  centre: Point,
  contour: VacancyContour,
  reachPx: number,
  faceWidthPx: number,
  options: VacancyFillOptions = {},
): number {
  const { minSpokeDispPx = 1, maxStripPropagate = 2, edgeClearancePx = 1 } = options;
  const { before } = contour;
  const kinds = before.map((spoke, i) => {
    if (options.disabledSpokes?.[i] || travelOf(contour, i) < minSpokeDispPx) return VACANCY_DONOR_NONE;
    return options.forceBgSpokes?.[i] ? VACANCY_DONOR_BG : classifyVacancySpokeClass(spoke, centre, options);
  });
  const own = before.map((spoke, i): Donor | null => {
    const way = outward(centre, spoke);
    if (kinds[i] === VACANCY_DONOR_SKIN) {
      const colour = sampleVacancySkinDonor(source, spoke, way, reachPx, edgeClearancePx, options);
      return colour && { colour, weight: 1 };
    }
    if (kinds[i] !== VACANCY_DONOR_BG) return null;
    const masks = options.forceBgSpokes?.[i] ? { edgeClearancePx } : options;
    const colour = sampleVacancyBackground(source, spoke, centre, contour, reachPx, masks);
    if (!colour || !options.visibilityGate) return colour && { colour, weight: 1 };
    const around = firstColours(source, spoke, way, [reachPx, 2 * reachPx], () => true) ?? colour;
    const reject = options.plateRejectDeltaE ?? 3;
    const weight = vacancyPlateVisibilityWeight(
      colour,
      around,
      reject,
      Math.min(PLATE_ACCEPT_DELTA_E, reject / 2),
    );
    return weight > 0 ? { colour, weight } : null;
  });
  const donors = own.map((donor, i) => {
    if (donor || kinds[i] === VACANCY_DONOR_NONE) return donor;
    for (let away = 1; away <= maxStripPropagate; away++) {
      for (const other of [i - away, i + away].map((at) => (at + before.length) % before.length)) {
        if (kinds[other] === kinds[i] && own[other]) return own[other];
      }
    }
    return null;
  });

  let changed = 0;
  const feather = Math.max(1.5, 0.02 * faceWidthPx);
  const right = Math.min(output.width, Math.ceil(region.x + region.width));
  const bottom = Math.min(output.height, Math.ceil(region.y + region.height));
  for (let y = Math.max(0, Math.floor(region.y)); y < bottom; y++) {
    for (let x = Math.max(0, Math.floor(region.x)); x < right; x++) {
      const place = { x: x + 0.5, y: y + 0.5 };
      const inBand = vacancyWeightAt(place, contour, feather);
      if (inBand === 0) continue;
      const spoke = spokeAt(contour, place);
      const donor = donors[spoke];
      const weight = donor
        ? inBand * donor.weight * travelWeight(travelOf(contour, spoke), minSpokeDispPx)
        : 0;
      if (weight === 0) continue;
      const at = 3 * (y * output.width + x);
      donor!.colour.forEach((value, c) => (output.rgb[at + c] += weight * (value - output.rgb[at + c])));
      changed++;
    }
  }
  return changed;
}
