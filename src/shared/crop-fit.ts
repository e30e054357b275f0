import { compose, invert, mapPoint, mapRect, scaling, type AffineMap } from './affine-map';
import { clamp } from './clamp';
import { displayedFrame, UNIT } from './displayed-frame';
import {
  ASPECT_PRESETS,
  centeredCropForAspect,
  fixedRatioOf,
  rotatedDimensions,
  type AspectPresetId,
  type CropRect,
  type EditGeometry,
  type Rotation,
} from './editor-types';
import type { Point, Size } from './rect';

export const WHOLE_FRAME: Readonly<CropRect> = { x: 0, y: 0, width: 1, height: 1 };

/** Frames and crops end on whole pixels, those of a preview being several of the file's. */
const EDGE_PX = 1;
/** A crop that lay beside the picture comes back to it. */
const NEAREST_TO_EDGE = 0.025;

/**
 * How the photo is shown and delivered. A levelled picture stands askew in its frame, with black corners beside
 * it: without a crop, it is cut to its largest upright part.
 */
export function withoutBlackCorners(picture: Size, geometry: EditGeometry): EditGeometry {
  if (geometry.crop || !geometry.straightenDeg) return geometry;
  return { ...geometry, crop: largestCrop(picture, geometry) };
}

/** The largest crop without black corners, of the picture's own ratio unless there is another one. */
export function largestCrop(
  picture: Size,
  { rotation, straightenDeg }: EditGeometry,
  ratio: number | null = null,
): CropRect {
  const { width, height } = turned(picture, rotation);
  const crop = centeredCropForAspect(width, height, ratio ?? width / height);
  return levelledCrop(picture, { rotation, straightenDeg: 0, crop, aspectPreset: 'free' }, straightenDeg);
}

/** Whether nobody made the crop smaller than its ratio and the picture's edges do. */
export function isLargestCrop(picture: Size, geometry: EditGeometry): boolean {
  const { crop, aspectPreset, rotation } = geometry;
  const largest = largestCrop(picture, geometry, ratioOf(aspectPreset, picture, rotation));
  return !!crop && SIDES.every((side) => Math.abs(crop[side] - largest[side]) < OTHER_PREVIEW);
}

const SIDES = ['x', 'y', 'width', 'height'] as const;
/** The crop may have been made on a preview of another size, whose sides are rounded otherwise. */
const OTHER_PREVIEW = 0.003;

/**
 * What becomes of the crop while the photo is levelled: it stays around the same place of the picture, and gets
 * smaller where it would reach beyond it.
 */
export function levelledCrop(picture: Size, from: EditGeometry, straightenDeg: number): CropRect {
  const before = displayedFrame(picture, { ...from, crop: null });
  const after = displayedFrame(picture, { ...from, straightenDeg, crop: null });
  const { x, y, width, height } = from.crop ?? WHOLE_FRAME;
  const across = width * before.width;
  const down = height * before.height;

  const middle = { x: x * before.width + across / 2, y: y * before.height + down / 2 };
  const place = mapPoint(invert(before.fromPicture), middle);
  const taken = mapRect(invert(after.fromPicture), { x: 0, y: 0, width: across, height: down });
  const edge = straightenDeg ? EDGE_PX : 0;
  const fit = (at: number, length: number, wanted: number) => {
    const inside = clamp(at, NEAREST_TO_EDGE * length, (1 - NEAREST_TO_EDGE) * length);
    return { at: inside, share: (2 * (Math.min(inside, length - inside) - edge)) / wanted };
  };
  const fitX = fit(place.x, picture.width, taken.width);
  const fitY = fit(place.y, picture.height, taken.height);

  const share = Math.min(1, fitX.share, fitY.share);
  const centre = mapPoint(after.fromPicture, { x: fitX.at, y: fitY.at });
  const part = { width: (share * across) / after.width, height: (share * down) / after.height };
  return {
    x: centre.x / after.width - part.width / 2,
    y: centre.y / after.height - part.height / 2,
    ...part,
  };
}

/** From shares of the turned and levelled frame to the picture's pixels. */
function frameToPicture(picture: Size, geometry: EditGeometry): AffineMap {
  const frame = displayedFrame(picture, { ...geometry, crop: null });
  return compose(scaling(UNIT, frame), invert(frame.fromPicture));
}

/** A crop that is moved slides along the edges of a levelled picture, unless it lay beyond them before. */
export function movedCrop(picture: Size, geometry: EditGeometry, from: CropRect, to: CropRect): CropRect {
  if (!geometry.straightenDeg) return to;
  const toPicture = frameToPicture(picture, geometry);
  const wayBack = (crop: CropRect): Point => {
    const { x, y, width, height } = mapRect(toPicture, crop);
    return {
      x: clamp(x, EDGE_PX, picture.width - EDGE_PX - width) - x,
      y: clamp(y, EDGE_PX, picture.height - EDGE_PX - height) - y,
    };
  };
  const before = wayBack(from);
  if (Math.hypot(before.x, before.y) > OTHER_PREVIEW * picture.width) return to;

  const back = wayBack(to);
  const place = mapPoint(toPicture, to);
  const { x, y } = mapPoint(invert(toPicture), { x: place.x + back.x, y: place.y + back.y });
  return { ...to, x, y };
}

/**
 * So does a corner that is dragged, while the opposite one stays: `fixed` tells which that is, as a share of the crop's
 * sides. With a ratio to keep, it stops there.
 */
export function resizedCrop(
  picture: Size,
  geometry: EditGeometry,
  fixed: Point,
  to: CropRect,
  keepsRatio: boolean,
): CropRect {
  if (!geometry.straightenDeg) return to;
  const toPicture = frameToPicture(picture, geometry);
  const corner = { x: to.x + fixed.x * to.width, y: to.y + fixed.y * to.height };
  const from = mapPoint(toPicture, corner);
  const wayOf = (x: number, y: number): Point => {
    const end = mapPoint(toPicture, { x: corner.x + x, y: corner.y + y });
    return { x: end.x - from.x, y: end.y - from.y };
  };
  const across = wayOf((1 - 2 * fixed.x) * to.width, 0);
  const down = wayOf(0, (1 - 2 * fixed.y) * to.height);
  /** For each edge, how far both sides lead towards it, and how far away it is. */
  const edges = [
    { across: across.x, down: down.x, room: picture.width - EDGE_PX - from.x },
    { across: -across.x, down: -down.x, room: from.x - EDGE_PX },
    { across: across.y, down: down.y, room: picture.height - EDGE_PX - from.y },
    { across: -across.y, down: -down.y, room: from.y - EDGE_PX },
  ];
  if (Math.min(...edges.map(({ room }) => room)) < -OTHER_PREVIEW * picture.width) return to;

  const upTo = (room: number, way: number) => (way > Math.max(0, room) ? Math.max(0, room) / way : 1);
  let width = Math.min(...edges.map((edge) => upTo(edge.room, edge.across)));
  let height = Math.min(...edges.map((edge) => upTo(edge.room, edge.down)));
  if (keepsRatio) width = height = Math.min(width, height);
  else {
    const [acrossPx, downPx] = [across, down].map(({ x, y }) => x * x + y * y);
    for (const edge of edges) {
      const beyond = width * edge.across + height * edge.down - Math.max(0, edge.room);
      if (beyond <= 0) continue;
      const back = beyond / (edge.across ** 2 / acrossPx + edge.down ** 2 / downPx);
      width = clamp(width - (back * edge.across) / acrossPx, 0, width);
      height = clamp(height - (back * edge.down) / downPx, 0, height);
    }
  }
  const share = Math.min(...edges.map((edge) => upTo(edge.room, width * edge.across + height * edge.down)));
  const size = { width: share * width * to.width, height: share * height * to.height };
  return { x: corner.x - fixed.x * size.width, y: corner.y - fixed.y * size.height, ...size };
}

/** Smaller ones may have lost their ratio while they were drawn. */
const SMALLEST_OF_RATIO = 0.05;
/** The sides of a small preview are rounded. */
const SAME_SHAPE = 0.01;

/** The geometry that a photo was given, on the photo itself: no crop of another one reaches beyond a levelled picture. */
export function cropForShape(picture: Size, given: EditGeometry): EditGeometry {
  if (!given.fromOtherPhoto) return ofOwnRatio(picture, given);
  const { fromOtherPhoto: _, ...geometry } = ofOwnRatio(picture, given);
  const { crop, straightenDeg } = geometry;
  return crop && straightenDeg
    ? { ...geometry, crop: levelledCrop(picture, geometry, straightenDeg) }
    : geometry;
}

/**
 * A crop of a fixed ratio that comes from a photo of another shape: on this one it would have another ratio. It
 * becomes as large a part of this one, and stands upright where the photo does, if it stood as the photo there.
 */
function ofOwnRatio(picture: Size, geometry: EditGeometry): EditGeometry {
  const { crop, rotation, straightenDeg, aspectPreset } = geometry;
  const ratio = fixedRatioOf(aspectPreset);
  if (!crop || !ratio || Math.min(crop.width, crop.height) <= SMALLEST_OF_RATIO) return geometry;
  const frame = rotatedDimensions(picture.width, picture.height, rotation, straightenDeg);
  const shape = frame.width / frame.height;
  const shapeThere = (ratio * crop.height) / crop.width;
  if (Math.abs(shapeThere / shape - 1) < SAME_SHAPE) return geometry;

  const turns = shapeThere > 1 !== shape > 1 && shapeThere > 1 === ratio > 1;
  const preset = turns
    ? ASPECT_PRESETS.find((other) => other.ratio && isNearly(other.ratio * ratio, 1))
    : null;
  const largestThere = centeredCropForAspect(shapeThere, 1, ratio);
  const largest = centeredCropForAspect(shape, 1, preset?.ratio ?? ratio);
  const share = crop.width / largestThere.width;
  const width = share * largest.width;
  const height = share * largest.height;
  const fitted: EditGeometry = {
    ...geometry,
    aspectPreset: preset?.id ?? aspectPreset,
    crop: {
      x: clamp(crop.x + (crop.width - width) / 2, 0, 1 - width),
      y: clamp(crop.y + (crop.height - height) / 2, 0, 1 - height),
      width,
      height,
    },
  };
  return straightenDeg ? { ...fitted, crop: levelledCrop(picture, fitted, straightenDeg) } : fitted;
}

const isNearly = (a: number, b: number) => Math.abs(a - b) < 1e-6;

/** Width to height of the preset on this picture; null leaves the crop free. */
export function ratioOf(preset: AspectPresetId, picture: Size, rotation: Rotation): number | null {
  const { width, height } = turned(picture, rotation);
  return preset === 'original' ? width / height : fixedRatioOf(preset);
}

const turned = ({ width, height }: Size, rotation: Rotation): Size =>
  rotation % 180 === 0 ? { width, height } : { width: height, height: width };
