import type { WarpField } from '#pellux-native';
import { compose, invert, mapPoint, scaling, type AffineMap } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import { UNIT } from '#shared/displayed-frame';
import { FACE_OVAL, faceLandmarkCount, faceLandmarkX, faceLandmarkY, type FaceGeom } from '#shared/face-geom';
import { FACE_SHAPE_PRESET_KEYS } from '#shared/face-shape-presets';
import {
  isFaceReshapeIdentity,
  type FaceReshapeGateModeId,
  type FaceReshapeKernelId,
  type FaceReshapeProcessParams,
} from '#shared/process-params';
import type { Point, Rect, Size } from '#shared/rect';
import type { FaceReshapeOptions } from '#shared/reshape-engine';
import {
  DEFAULT_RESHAPE_CALIBRATION,
  FACE_UNITS,
  LEGACY_RESHAPE_CALIBRATION,
  reshapeFalloffBandOpts,
  type ReshapeCalibration,
} from './calibration';
import {
  followHandles,
  resampleClosedContourHandles,
  type FollowHandles,
  type Handle,
} from './contour-resample';
import { buildEarFollowHandles, buildNeckFollowHandles, expandBoundsWithHandles } from './ear-neck-follow';
import { buildFaceLocalFrame } from './face-local-frame';
import { featurePinIndices, guidedLandmarkShift, type LandmarkShift } from './landmark-shift';
import { mlsRigid, mlsSimilarity } from './mls-kernels';
import { guardLandmarkDisplacements, maxDisplacementPx } from './quality-guard';
import {
  applyMultiFaceReshapeGuards,
  classifyReshapeSceneMode,
  multiFaceProximityScale,
  type SceneFace,
} from './scene-mode';
import { ellipseIn, hardenCompositeWeight, sweptBandDilatePx, warpSupportWeight } from './support-mask';
import { buildTpsBackwardMap } from './tps-regularized';
import { buildTopologyWarpGate } from './warp-gate';
import {
  clampGridJacobian,
  eachVertex,
  gridOver,
  refineGrid,
  refineValues,
  scaleGrid,
  smoothWarpDisplacementGrid,
  type WarpGrid,
} from './warp-grid';

export interface PlanRequest {
  faces: readonly FaceGeom[];
  /** The whole photo's, in any unit that is the same both ways. */
  photo: Size;
  /** For faces without sliders of their own. */
  params: FaceReshapeProcessParams;
  /** Vertices along each side of a face's grid. */
  grid: number;
  options: FaceReshapeOptions;
}

/** Below this many landmarks, a face has no contour to work with. */
const MESH_SIZE = 468;

/** A face that stands upright about the middle between its cheeks, as wide as it always is. */
interface UprightFace extends SceneFace {
  /** Among the photo's faces. */
  index: number;
  lx: Float32Array;
  ly: Float32Array;
  /** From the photo's units. */
  toFace: AffineMap;
  sliders: FaceReshapeProcessParams | null;
}

/** One face's warp, and for whoever judges it what it was made of: lengths in units of the upright face. */
export interface FacePlan extends FaceWarpParts {
  face: UprightFace;
  field: WarpField;
  /** What was left of the whole warp so that no place folds. */
  finalScale: number;
}

/** How the photo is bent to give its faces another shape. */
export const planFaceReshape = (request: PlanRequest): WarpField[] =>
  planFaces(request).map(({ field }) => field);

export function planFaces({ faces, photo, params, grid, options }: PlanRequest): FacePlan[] {
  const all = faces
    .map((face, index): UprightFace | null => {
      const isChosen = !options.faceIndices || options.faceIndices.includes(index);
      const sliders = options.paramsByFaceIndex?.[index] ?? params;
      const upright = standUpright(face, photo);
      return (
        upright && {
          ...upright,
          index,
          sliders: isChosen && !isFaceReshapeIdentity(sliders) ? sliders : null,
        }
      );
    })
    .filter((face) => face !== null);
  const warped = all.filter(({ sliders }) => sliders);
  if (warped.length === 0) return [];

  const others = all.filter(({ sliders }) => !sliders);
  const scene = {
    mode: classifyReshapeSceneMode(warped, others, Math.max(photo.width, photo.height)),
    proximity: multiFaceProximityScale(all),
  };
  const legacy = options.reshapeEvalLegacy === true;
  const calibration = legacy ? LEGACY_RESHAPE_CALIBRATION : DEFAULT_RESHAPE_CALIBRATION;
  return warped.flatMap((face) => {
    const sliders =
      options.multiFaceGuards === false
        ? face.sliders!
        : applyMultiFaceReshapeGuards(face.sliders!, face, scene, { legacyHeadCouple: legacy });
    const warp = warpOf(face, sliders, grid, calibration, options);
    if (!warp) return [];
    const own = groundOf(warp.map, face, all);
    const isLayer = options.reshapeGateMode === 'composite' || options.reshapeGateMode === 'off';
    scaleGrid(warp.map, (at) => warp.support[at] * own[at]);
    const map = refineGrid(warp.map);
    keepWithinPhoto(map, face, photo);
    const finalScale = clampGridJacobian(map, calibration.repairsLocally);
    const field = fieldOf(map, face, photo);
    if (isLayer) field.blend = blendOf(warp, own);
    return { ...warp.parts, face, field, finalScale };
  });
}

function standUpright(face: FaceGeom, photo: Size): Omit<UprightFace, 'index' | 'sliders'> | null {
  const count = faceLandmarkCount(face);
  if (count < MESH_SIZE) return null;
  const lx = Float64Array.from({ length: count }, (_, i) => faceLandmarkX(face, i) * photo.width);
  const ly = Float64Array.from({ length: count }, (_, i) => faceLandmarkY(face, i) * photo.height);
  const { ux, uy, vx, vy, x, y, width, yawProxy } = buildFaceLocalFrame(lx, ly);
  if (!(width > 1e-6 * photo.width)) return null;
  const scale = FACE_UNITS / width;
  const toFace: AffineMap = {
    a: scale * ux,
    b: scale * vx,
    c: scale * uy,
    d: scale * vy,
    e: -scale * (x * ux + y * uy),
    f: -scale * (x * vx + y * vy),
  };
  const upright = Array.from(lx, (_, i) => mapPoint(toFace, { x: lx[i], y: ly[i] }));
  return {
    x,
    y,
    width,
    yawProxy,
    toFace,
    lx: Float32Array.from(upright, (point) => point.x),
    ly: Float32Array.from(upright, (point) => point.y),
  };
}

/** How far a lone face's region reaches beyond its landmarks. */
const PAD = 0.55 * FACE_UNITS;
/** Ears and hair go along even with a light touch. */
const LEAST_BAND = 0.14 * FACE_UNITS;
/** Up and down the neck follows the jaw in full, sideways only in part: it would look pinched. */
const NECK_SLIMS = 0.4;
const CONTOUR_SPACING = 0.03 * FACE_UNITS;
const SMOOTHING = 0.01 * FACE_UNITS;
/**
 * The kernel is dear, and so even that every second vertex will do, but fewer than this would cut the corners of eyes
 * and lips.
 */
const LEAST_VERTICES = 72;

interface FaceWarpParts {
  kernel: FaceReshapeKernelId;
  softRadius: number;
  /** How far the farthest landmark was to move before the guard. */
  demand: number;
  /** How far each landmark is to move. */
  shift: LandmarkShift;
  handles: FollowHandles;
  /** The last handles are pins along its border. */
  region: Rect;
}

interface FaceWarp {
  map: WarpGrid;
  /** How much of it each vertex takes. */
  support: Float32Array;
  parts: FaceWarpParts;
}

/** What the sliders alone make of the face and its surroundings. */
function warpOf(
  { lx, ly }: UprightFace,
  sliders: FaceReshapeProcessParams,
  size: number,
  calibration: ReshapeCalibration,
  options: FaceReshapeOptions,
): FaceWarp | null {
  const shift = guidedLandmarkShift(lx, ly, sliders, calibration);
  const demand = guardLandmarkDisplacements(shift, FACE_UNITS);
  const contourTravel = maxDisplacementPx(shift, FACE_OVAL);
  const scale = calibration.mlsIntentScale;
  const [dx, dy] = [shift.dx.map((value) => value * scale), shift.dy.map((value) => value * scale)];
  const moved = Array.from(dx.keys()).filter((i) => Math.hypot(dx[i], dy[i]) >= 1e-6);
  if (moved.length === 0) return null;

  const height = Math.max(Math.abs(ly[152] - ly[10]), 1);
  const contour = resampleClosedContourHandles(lx, ly, dx, dy, FACE_OVAL, { spacing: CONTOUR_SPACING });
  const ears = buildEarFollowHandles(lx, ly, dx, dy, FACE_UNITS, 0, 0);
  const neck = buildNeckFollowHandles(
    lx,
    ly,
    dx.map((value) => NECK_SLIMS * value),
    dy,
    FACE_UNITS,
    height,
  );
  const onContour = new Set<number>(FACE_OVAL);
  const held = new Set([...featurePinIndices(sliders), ...(contour ? [] : FACE_OVAL)]);
  const region = regionOf(lx, ly, [ears, neck]);
  const handles = joined([
    contour,
    followHandles(
      moved.filter((i) => !onContour.has(i) && !held.has(i)).map((i): Handle => [lx[i], ly[i], dx[i], dy[i]]),
    ),
    ears,
    neck,
    followHandles([...held].filter((i) => i < lx.length).map((i): Handle => [lx[i], ly[i], 0, 0])),
    followHandles(borderOf(region)),
  ]);

  const softRadius = calibration.softRadius(FACE_UNITS, contourTravel, options.softRadiusScale ?? 1);
  const kernel = kernelOf(options.reshapeKernel, sliders);
  const sample = sampler(kernel, handles, softRadius);

  const supportAt = supportOf(
    [contourOf({ lx, ly }), contourOf({ lx, ly }, { dx, dy })],
    contourTravel,
    Math.max(...FACE_SHAPE_PRESET_KEYS.map((key) => Math.abs(sliders[key]))),
    options.reshapeGateMode,
  );

  const vertices = Math.max(LEAST_VERTICES, Math.ceil(size / 2));
  const map = gridOver(region, vertices, vertices);
  const support = new Float32Array(map.dx.length);
  eachVertex(map, (at, x, y) => {
    support[at] = supportAt(x, y);
    if (support[at] === 0) return;
    const [fromX, fromY] = sample(x, y);
    map.dx[at] = fromX - x;
    map.dy[at] = fromY - y;
  });
  smoothWarpDisplacementGrid(map, SMOOTHING);
  return { map, support, parts: { kernel, softRadius, demand, shift: { dx, dy }, handles, region } };
}

/** How much of the warp a place takes, by the contours before and after it and by how far they were meant to move. */
function supportOf(
  contours: readonly [Point[], Point[]],
  travel: number,
  shapePeak: number,
  mode: FaceReshapeGateModeId = 'grid',
): (x: number, y: number) => number {
  if (mode === 'off') {
    const core = ellipseIn(contours[0]);
    const dilation = { dilatePx: sweptBandDilatePx(travel, FACE_UNITS) };
    return (x, y) => hardenCompositeWeight(warpSupportWeight(x, y, core, dilation));
  }
  const {
    falloffBandMinPx,
    falloffBandScale,
    falloffNeckExtend: neckExtend,
  } = reshapeFalloffBandOpts(shapePeak);
  const width = Math.max(falloffBandMinPx, falloffBandScale * travel);
  const gate = buildTopologyWarpGate(contours, {
    width: clamp(width, LEAST_BAND, PAD / neckExtend),
    neckExtend,
  });
  return mode === 'composite' ? (x, y) => hardenCompositeWeight(gate(x, y)) : gate;
}

function regionOf(lx: Float32Array, ly: Float32Array, follow: (FollowHandles | null)[]): Rect {
  let bounds = {
    minX: Math.min(...lx) - PAD,
    minY: Math.min(...ly) - PAD,
    maxX: Math.max(...lx) + PAD,
    maxY: Math.max(...ly) + PAD,
  };
  for (const handles of follow) {
    if (handles)
      bounds = expandBoundsWithHandles(bounds.minX, bounds.minY, bounds.maxX, bounds.maxY, handles, 0);
  }
  const { minX, minY, maxX, maxY } = bounds;
  return { x: minX, y: minY, width: maxX - minX, height: maxY - minY };
}

const PINS_PER_SIDE = 12;
export const BORDER_PINS = 4 * PINS_PER_SIDE;

/** Pins along the region's border. */
function borderOf({ x, y, width, height }: Rect): Handle[] {
  return Array.from({ length: PINS_PER_SIDE }, (_, i) => i / PINS_PER_SIDE).flatMap((t): Handle[] => [
    [x + t * width, y, 0, 0],
    [x + width, y + t * height, 0, 0],
    [x + width - t * width, y + height, 0, 0],
    [x, y + height - t * height, 0, 0],
  ]);
}

function joined(sets: (FollowHandles | null)[]): FollowHandles {
  const present = sets.filter((set) => set !== null);
  const all = (name: 'cqX' | 'cqY' | 'cpX' | 'cpY') =>
    Float32Array.from(present.flatMap((set) => [...set[name]]));
  const cqX = all('cqX');
  return { cqX, cqY: all('cqY'), cpX: all('cpX'), cpY: all('cpY'), count: cqX.length };
}

/** Keeping each neighbourhood's size, a smaller head would only shift. */
const kernelOf = (kernel: FaceReshapeKernelId = 'mlsSimilarity', { smallHead }: FaceReshapeProcessParams) =>
  kernel === 'mlsRigid' && smallHead > 0 ? 'mlsSimilarity' : kernel;

const TPS_REGULARISATION = 20;

function sampler(
  kernel: FaceReshapeKernelId,
  { cpX, cpY, cqX, cqY, count }: FollowHandles,
  softRadius: number,
): (x: number, y: number) => [x: number, y: number] {
  const plate =
    kernel === 'tpsRegularized' && buildTpsBackwardMap(cpX, cpY, cqX, cqY, count, TPS_REGULARISATION);
  if (plate) return plate.sample;
  const mls = kernel === 'mlsRigid' ? mlsRigid : mlsSimilarity;
  return (x, y) => mls(cpX, cpY, cqX, cqY, count, x, y, softRadius);
}

/** Nothing comes from beyond the photo's edges: toward them, the picture gives way less and less. */
function keepWithinPhoto(map: WarpGrid, { toFace }: UprightFace, { width, height }: Size) {
  const toPhoto = invert(toFace);
  // Between its vertices, the grid must have come to rest before the edge.
  const cell = Math.hypot(toPhoto.a, toPhoto.b) * Math.hypot(map.stepX, map.stepY);
  eachVertex(map, (at, x, y) => {
    const [dx, dy] = [map.dx[at], map.dy[at]];
    if (dx === 0 && dy === 0) return;
    const place = mapPoint(toPhoto, { x, y });
    const way = { x: toPhoto.a * dx + toPhoto.c * dy, y: toPhoto.b * dx + toPhoto.d * dy };
    const held = {
      x: way.x * edgeShare((way.x < 0 ? place.x : width - place.x) - cell, way.x),
      y: way.y * edgeShare((way.y < 0 ? place.y : height - place.y) - cell, way.y),
    };
    if (held.x === way.x && held.y === way.y) return;
    map.dx[at] = toFace.a * held.x + toFace.c * held.y;
    map.dy[at] = toFace.b * held.x + toFace.d * held.y;
  });
}

/** How much of a way toward the edge is left, this far from it. */
function edgeShare(distance: number, way: number): number {
  const t = clamp(distance / Math.max(4 * Math.abs(way), 1e-9), 0, 1);
  return t * (2 - t);
}

/** How wide the surroundings are that a face keeps to itself. */
const OWN_GROUND = 0.4 * FACE_UNITS;

/**
 * For each vertex how much it is the face's own: whoever else is in the picture keeps her face. The warp begins beside
 * it, and has its whole strength farther away.
 */
function groundOf(map: WarpGrid, face: UprightFace, all: readonly UprightFace[]): Float32Array {
  const own = new Float32Array(map.dx.length).fill(1);
  const toPhoto = invert(face.toFace);
  for (const other of all) {
    if (other === face || isFarFrom(face, other)) continue;
    const toOther = compose(toPhoto, other.toFace);
    const owns = buildTopologyWarpGate([contourOf(other)], { width: OWN_GROUND, neckExtend: 1 });
    eachVertex(map, (at, x, y) => {
      if (map.dx[at] === 0 && map.dy[at] === 0) return;
      const place = mapPoint(toOther, { x, y });
      own[at] *= 1 - owns(place.x, place.y);
    });
  }
  return own;
}

/** A face's ground reaches less than one and a half widths from its middle, and its warp a little farther. */
const isFarFrom = (face: SceneFace, other: SceneFace) =>
  Math.hypot(face.x - other.x, face.y - other.y) > 2 * face.width + 1.5 * other.width;

/** Layers are only half shown where they have all but come to rest: every hair would show twice. */
const SHOWS_FROM = 0.2;

/** What the engine wants to know of a layer. */
function blendOf({ map, support }: FaceWarp, own: Float32Array): Float32Array {
  const shows = refineValues(
    support.map((share) => share / SHOWS_FROM),
    map,
  );
  const owns = refineValues(own, map);
  return Float32Array.from({ length: 2 * shows.length }, (_, i) =>
    clamp((i % 2 === 0 ? shows : owns)[i >> 1], 0, 1),
  );
}

const contourOf = ({ lx, ly }: Pick<UprightFace, 'lx' | 'ly'>, { dx, dy }: Partial<LandmarkShift> = {}) =>
  FACE_OVAL.map((i) => ({ x: lx[i] + (dx?.[i] ?? 0), y: ly[i] + (dy?.[i] ?? 0) }));

function fieldOf(map: WarpGrid, { toFace }: UprightFace, photo: Size): WarpField {
  const toPhoto = invert(toFace);
  const offsets = new Float32Array(2 * map.dx.length);
  for (let at = 0; at < map.dx.length; at++) {
    offsets[2 * at] = (toPhoto.a * map.dx[at] + toPhoto.c * map.dy[at]) / photo.width;
    offsets[2 * at + 1] = (toPhoto.b * map.dx[at] + toPhoto.d * map.dy[at]) / photo.height;
  }
  const { columns, rows, x, y, stepX, stepY } = map;
  const toGrid = { a: 1 / stepX, b: 0, c: 0, d: 1 / stepY, e: -x / stepX, f: -y / stepY };
  return { photoToGrid: compose(scaling(UNIT, photo), toFace, toGrid), columns, rows, offsets };
}
