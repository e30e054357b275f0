import { warpFrame, type WarpField } from '#pellux-native';
import type { BodyPoseGeom } from '#shared/body-pose';
import { clamp } from '#shared/clamp';
import type { MattePlane } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import {
  extractBodySlimParams,
  isBodySlimIdentity,
  type BodySlimProcessParams,
} from '#shared/process-params';
import { ramp, smoothstep } from '#shared/ramps';
import type { Point, Rect, Size } from '#shared/rect';
import { boxBlur } from './backdrop';

/** Bends a whole photo at once. */
export function applyBodySlim(
  rgb: Float32Array,
  width: number,
  height: number,
  pose: BodyPoseGeom | null,
  params: BodySlimProcessParams,
): Float32Array {
  if (!pose || width <= 0 || height <= 0) return rgb;
  const fields = bodyFields(pose, params, { width, height });
  return fields.length > 0 ? warpFrame(rgb, width, height, fields, { atOnce: true }) : rgb;
}

interface Known {
  body: Body;
  key: string;
  fields: readonly WarpField[];
}
const known = new WeakMap<BodyPoseGeom, Known>();

/** How the sliders bend a photo with this person in it; the same fields again as long as nothing has moved. */
export function bodyFields(
  pose: BodyPoseGeom,
  params: Partial<BodySlimProcessParams>,
  photo: Size,
): readonly WarpField[] {
  const sliders = extractBodySlimParams(params);
  const aspect = photo.width / photo.height;
  const key = JSON.stringify(sliders);
  const last = known.get(pose);
  const body = last && isNear(last.body.aspect, aspect) ? last.body : seeBody(pose, aspect);
  if (last?.body === body && last.key === key) return last.fields;
  const fields = pose.maskData.length === 0 || isBodySlimIdentity(sliders) ? [] : build(pose, body, sliders);
  known.set(pose, { body, key, fields });
  return fields;
}

// Places are measured in heights of the photo, both ways: a body that leans has the same shape.

/** How far from a place lies what shows there. */
type Offset = (place: Point) => Point;

interface Part {
  offsetAt: Offset;
  /** Beyond it nothing moves. */
  within: Rect;
}

/** A photo's sizes are rounded to whole pixels. */
const isNear = (a: number, b: number) => Math.abs(a - b) < 0.005;

function build(pose: BodyPoseGeom, body: Body, sliders: BodySlimProcessParams): WarpField[] {
  const { aspect } = body;
  const legs = sliders.longLeg > 0 ? legRemap(pose, body, aspect, Math.min(1, sliders.longLeg)) : null;
  const torso = sliders.bodySlim > 0 ? slimTorso(pose, body, Math.min(1, sliders.bodySlim)) : null;
  const limbs = body.limbs.flatMap((limb) => slimLimb(limb, Math.min(1, sliders[limb.slider])) ?? []);
  const parts = [...(torso ? [torso] : []), ...limbs];
  if (parts.length === 0) return legs ? [legs.field] : [];

  // From the new picture back: first the legs get their old length, then the torso its width, then the limbs theirs.
  const offsetAt = (place: Point): Point => {
    const from = legs ? legs.sourceOf(place) : place;
    const offset = torso && isWithin(torso, from) ? torso.offsetAt(from) : STILL;
    const wide = offset === STILL ? from : add(from, offset);
    let source = wide;
    for (const limb of limbs) if (isWithin(limb, wide)) source = add(source, limb.offsetAt(wide));
    return source === from ? STILL : { x: source.x - from.x, y: source.y - from.y };
  };
  const reach = legs?.longest ?? 0;
  const slimmed = field(offsetAt, around(parts, reach), body.height, aspect);
  return legs ? [legs.field, slimmed] : [slimmed];
}

const STILL: Point = { x: 0, y: 0 };
const add = (a: Point, b: Point): Point => ({ x: a.x + b.x, y: a.y + b.y });

const isWithin = ({ within: { x, y, width, height } }: Part, place: Point) =>
  place.x >= x && place.y >= y && place.x <= x + width && place.y <= y + height;

function around(parts: readonly Part[], margin: number): Rect {
  const left = Math.min(...parts.map(({ within }) => within.x)) - margin;
  const top = Math.min(...parts.map(({ within }) => within.y)) - margin;
  const right = Math.max(...parts.map(({ within }) => within.x + within.width)) + margin;
  const bottom = Math.max(...parts.map(({ within }) => within.y + within.height)) + margin;
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** Vertices along a body: a calf is some of them wide. */
const VERTICES = 200;
/** Of the way to the photo's edge: what shows there must lie within the photo. */
const TOWARDS_EDGE = 0.6;

function field(offsetAt: Offset, area: Rect, bodyHeight: number, aspect: number): WarpField {
  const left = clamp(area.x, 0, aspect);
  const top = clamp(area.y, 0, 1);
  const width = Math.max(clamp(area.x + area.width, 0, aspect) - left, 1e-3);
  const height = Math.max(clamp(area.y + area.height, 0, 1) - top, 1e-3);
  const step = Math.max(bodyHeight / VERTICES, Math.max(width, height) / (2 * VERTICES));
  const columns = 2 + Math.ceil(width / step);
  const rows = 2 + Math.ceil(height / step);
  const offsets = new Float32Array(2 * columns * rows);
  for (let row = 0, at = 0; row < rows; row++) {
    const y = top + (row / (rows - 1)) * height;
    for (let column = 0; column < columns; column++, at += 2) {
      const x = left + (column / (columns - 1)) * width;
      const offset = offsetAt({ x, y });
      offsets[at] = clamp(offset.x, -TOWARDS_EDGE * x, TOWARDS_EDGE * (aspect - x)) / aspect;
      offsets[at + 1] = clamp(offset.y, -TOWARDS_EDGE * y, TOWARDS_EDGE * (1 - y));
    }
  }
  const [a, d] = [((columns - 1) * aspect) / width, (rows - 1) / height];
  const photoToGrid = { a, b: 0, c: 0, d, e: (-left / aspect) * a, f: -top * d };
  return { photoToGrid, columns, rows, offsets };
}

const JOINTS = { shoulders: [11, 12], elbows: [13, 14], wrists: [15, 16], hips: [23, 24], knees: [25, 26], ankles: [27, 28], feet: [29, 30, 31, 32] }; // prettier-ignore
const SEEN = 0.3;
/** Of a body's height. */
const TORSO = 0.29;

interface Body {
  /** Of the photo. */
  aspect: number;
  /** Null for what the pose doesn't tell. */
  joint(index: number): Point | null;
  /** From the middle of the shoulders to that of the hips. */
  spine: { from: Point; to: Point; length: number } | null;
  torso: Torso | null;
  limbs: readonly Limb[];
  height: number;
}

function seeBody(pose: BodyPoseGeom, aspect: number): Body {
  const { keypoints, shoulderY, hipY } = pose;
  const at = (index: number) => ({ x: keypoints[3 * index] * aspect, y: keypoints[3 * index + 1] });
  const joint = (index: number) => (keypoints[3 * index + 2] > SEEN ? at(index) : null);
  const middle = ([a, b]: readonly number[]) => ({ x: (at(a).x + at(b).x) / 2, y: (at(a).y + at(b).y) / 2 });
  // Where the photo ends above the hips, the pose still tells where they would be.
  const isSeen = JOINTS.shoulders.every(joint);
  const [from, to] = [middle(JOINTS.shoulders), middle(JOINTS.hips)];
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  const spine = isSeen && length > 0.02 ? { from, to, length } : null;
  const height = (spine?.length ?? (hipY > shoulderY && shoulderY >= 0 ? hipY - shoulderY : TORSO)) / TORSO;
  const limbs = seeLimbs(pose, joint, aspect);
  return { aspect, joint, spine, torso: spine && seeTorso(pose, aspect, joint, spine, limbs), limbs, height };
}

/** The background that gives way, in times of what is gone: the narrower it is, the less of a room bends. */
const STRIP = 2.2;

/**
 * What lies at a distance from a middle line, once a part (`fade`) of the `most` that may go of the half-width is gone.
 * Beside it the background gives way until all lies still; `groundTo` tells how much of that lies on the way to a
 * distance. The strip is as wide where little goes: what stands upright in it bows gently.
 */
function squeeze(
  aside: number,
  halfWidth: number,
  most: number,
  fade: number,
  groundTo = (distance: number) => Math.max(0, distance - halfWidth),
): number {
  const gone = halfWidth * most * fade;
  const passed = groundTo(Math.abs(aside) + gone) / (STRIP * halfWidth * most);
  // Soft only where all lies still: the body's own outline hides the other end.
  const left = (1 - ramp(0, 1, passed)) ** 1.2;
  return clamp(aside / (halfWidth - gone), -1, 1) * gone * left;
}

const MAX_SLIM_RATIO = 0.28;

/**
 * Along the torso, 0 at the shoulders and 1 at the hips: from where on all of it gets slim, until where, and where that
 * ends. A jacket's hem goes with the waist, or it would flare like a bell; knees all but keep their width. Beside the
 * torso all follows more slowly, or sleeves would puff up and the room next to them bend. Without joints nobody knows
 * where any of these are.
 */
const ZONES = {
  joints: { from: 0.3, to: 1.3, end: 1.95 },
  beside: { from: 0.55, to: 1.3, end: 1.95 },
  outline: { from: 0.3, to: 0.7, end: 1.55 },
};
const KNEES = ZONES.joints.end;
/** Across it cloth takes up how much less the arms move than the torso; in half-widths of that. */
const ARMPIT = { from: 0.7, to: 1.3 };

const zoneFactor = (along: number, { from, to, end }: (typeof ZONES)['joints']) =>
  smoothstep(0, from, along) * (1 - smoothstep(to, end, along));

interface Torso {
  down: Point;
  across: Point;
  /** Half-widths. */
  shoulders: number;
  hips: number;
  /** How far beside it anything may move. */
  widest: number;
  /** How much background lies on the way from its middle to a place beside it. */
  groundTo(along: number, aside: number): number;
}

const halfWidthAt = ({ shoulders, hips }: Pick<Torso, 'shoulders' | 'hips'>, along: number) =>
  shoulders + (hips - shoulders) * clamp(along, 0, 1);

function seeTorso(
  pose: BodyPoseGeom,
  aspect: number,
  joint: Body['joint'],
  { from, to, length }: NonNullable<Body['spine']>,
  limbs: readonly Limb[],
): Torso {
  const down = { x: (to.x - from.x) / length, y: (to.y - from.y) / length };
  const across = { x: -down.y, y: down.x };
  const span = ([left, right]: readonly number[]) => {
    const [a, b] = [left, right].map((index) => joint(index));
    return a && b ? Math.hypot(a.x - b.x, a.y - b.y) / 2 : 0;
  };
  // Seen from the side, a body is as deep as this. The hips' joints lie well within them.
  const deep = 0.2 * length;
  const shoulders = Math.max(span(JOINTS.shoulders), deep);
  const hips = Math.max(1.65 * span(JOINTS.hips), 0.9 * shoulders, deep);
  const widest = 2 * Math.max(shoulders, hips) + 0.4 * length;
  const arms = limbs.filter(({ slider }) => slider === 'armSlim');
  const isGround = groundAround(pose, aspect, arms, down, length);
  const groundTo = groundBeside(
    (along, aside) => {
      const y = along * length;
      const place = { x: from.x + aside * across.x + y * down.x, y: from.y + aside * across.y + y * down.y };
      // What people hold before themselves is none.
      const isBeside = smoothstep(0.6, 0.9, Math.abs(aside) / halfWidthAt({ shoulders, hips }, along));
      // The corner of a hem goes with the jacket above it, not with the room below.
      const [x, up] = [HEM * length * down.x, HEM * length * down.y];
      const near = [place, { x: place.x - x, y: place.y - up }, { x: place.x + x, y: place.y + up }];
      return isBeside > 0 ? isBeside * Math.min(...near.map(isGround)) : 0;
    },
    widest,
    length,
  );
  return { down, across, shoulders, hips, widest, groundTo };
}

function slimTorso(pose: BodyPoseGeom, { aspect, spine, torso }: Body, strength: number): Part | null {
  const most = strength * MAX_SLIM_RATIO;
  if (!spine || !torso) return slimRows(pose, aspect, most);
  const { from, to, length } = spine;
  const { down, across, widest, groundTo } = torso;
  const step = alongEdges(across);
  return {
    offsetAt(place) {
      const [x, y] = [place.x - from.x, place.y - from.y];
      const along = (x * down.x + y * down.y) / length;
      const within = zoneFactor(along, ZONES.joints);
      if (within === 0) return STILL;
      const aside = x * across.x + y * across.y;
      const halfWidth = halfWidthAt(torso, along);
      const outside = smoothstep(ARMPIT.from, ARMPIT.to, Math.abs(aside) / halfWidth);
      const fade = within + outside * (zoneFactor(along, ZONES.beside) - within);
      const inReach = 1 - smoothstep(0.6, 1, Math.abs(aside) / widest);
      const ground = (distance: number) => groundTo(along, aside < 0 ? -distance : distance);
      const moved = inReach * squeeze(aside, halfWidth, most, fade, ground);
      return { x: moved * step.x, y: moved * step.y };
    },
    within: boxOf(
      [from, add(to, { x: (KNEES - 1) * length * down.x, y: (KNEES - 1) * length * down.y })],
      widest,
    ),
  };
}

const NEARLY_LEVEL = Math.cos(Math.PI / 6);

/** As far across, but along the photo's own edge where that is near: shelves and sills stay straight. */
function alongEdges(across: Point): Point {
  if (Math.abs(across.x) > NEARLY_LEVEL) return { x: 1 / across.x, y: 0 };
  return Math.abs(across.y) > NEARLY_LEVEL ? { x: 0, y: 1 / across.y } : across;
}

/** Of the torso's length. */
const HEM = 0.05;
/** Of the torso's length: what the mask misses of a sleeve or a hem is no wider. */
const SEAM = 0.015;

/** Whether a place shows background, from 0 to 1. The mask loses some arms, which the pose still tells. */
function groundAround(
  { maskData, maskWidth: width, maskHeight: height }: BodyPoseGeom,
  aspect: number,
  arms: readonly Limb[],
  down: Point,
  length: number,
): (place: Point) => number {
  let outline: MattePlane | undefined;
  return (place) => {
    if (!outline) {
      const people = Float64Array.from(maskData, (value) => smoothstep(0.1, 0.5, value));
      boxBlur(people, width, height, Math.max(1, SEAM * length * height));
      outline = { data: Float32Array.from(people), width, height };
    }
    const person = smoothstep(0.2, 0.5, planeValueAt(outline, place.x / aspect, place.y));
    return person < 1 ? 1 - Math.max(person, ...arms.map((arm) => armAt(arm, place, down))) : 0;
  };
}

/** Cells down the torso, and from its middle outwards. */
const DOWN = 64;
const OUT = 96;
/** How much more ground may count for each step along the torso: the room bends past elbows and hems, not round them. */
const SLANT = 0.12;

/** Sums up the ground on the way from the torso's middle, once somebody asks. */
function groundBeside(
  isGround: (along: number, aside: number) => number,
  widest: number,
  length: number,
): Torso['groundTo'] {
  const step = widest / OUT;
  const more = (SLANT * KNEES * length) / DOWN;
  const wayBeside = (side: number): MattePlane => {
    const row = OUT + 1;
    const way = new Float32Array((DOWN + 1) * row);
    const ground = way.map((_, at) => {
      const [along, column] = [Math.floor(at / row), (at % row) - 1];
      return column < 0 ? 0 : step * isGround((along / DOWN) * KNEES, side * (column + 0.5) * step);
    });
    for (let at = 0; at < way.length; at++) way[at] = at % row === 0 ? 0 : way[at - 1] + ground[at];
    for (let at = row; at < way.length; at++) way[at] = Math.min(way[at], way[at - row] + more);
    for (let at = way.length - row - 1; at >= 0; at--) way[at] = Math.min(way[at], way[at + row] + more);
    // Arms keep their width.
    for (let at = 1; at < way.length; at++) {
      if (at % row > 0) way[at] = Math.min(way[at], way[at - 1] + ground[at]);
    }
    return { data: way, width: row, height: DOWN + 1 };
  };
  let ways: MattePlane[] | undefined;
  return (along, aside) => {
    ways ??= [wayBeside(1), wayBeside(-1)];
    const x = (Math.abs(aside) / step + 0.5) / (OUT + 1);
    const y = ((along / KNEES) * DOWN + 0.5) / (DOWN + 1);
    return planeValueAt(ways[aside < 0 ? 1 : 0], x, y);
  };
}

function armAt({ start, end, halfWidth }: Limb, place: Point, down: Point): number {
  const bone = { x: end.x - start.x, y: end.y - start.y };
  const length = Math.hypot(bone.x, bone.y);
  const [x, y] = [place.x - start.x, place.y - start.y];
  const part = clamp((x * bone.x + y * bone.y) / length ** 2, 0, 1);
  const away = Math.hypot(x - part * bone.x, y - part * bone.y);
  const upright = Math.abs(bone.x * down.x + bone.y * down.y) / length;
  return smoothstep(0.2, 0.7, upright) * (1 - smoothstep(halfWidth, 1.6 * halfWidth, away));
}

/** Without joints, the outline of the person in each row stands for the torso. */
function slimRows(
  { shoulderY, hipY, maskData, maskWidth, maskHeight }: BodyPoseGeom,
  aspect: number,
  most: number,
): Part | null {
  if (shoulderY < 0 || hipY <= shoulderY) return null;
  const rows = Array.from({ length: maskHeight }, (_, row) => {
    const person = maskData.subarray(row * maskWidth, (row + 1) * maskWidth);
    const isPerson = (value: number) => value > 0.5;
    const [first, last] = [person.findIndex(isPerson), person.findLastIndex(isPerson)];
    return first < 0
      ? null
      : { middle: ((first + last + 1) / 2 / maskWidth) * aspect, halfWidth: ((last + 1 - first) / 2 / maskWidth) * aspect }; // prettier-ignore
  });
  return {
    offsetAt({ x, y }) {
      const row = rows[clamp(Math.floor(y * maskHeight), 0, maskHeight - 1)];
      const fade = zoneFactor((y - shoulderY) / (hipY - shoulderY), ZONES.outline);
      return { x: row && fade > 0 ? squeeze(x - row.middle, row.halfWidth, most, fade) : 0, y: 0 };
    },
    within: { x: 0, y: shoulderY, width: aspect, height: ZONES.outline.end * (hipY - shoulderY) },
  };
}

function boxOf(places: readonly Point[], margin: number): Rect {
  const [xs, ys] = [places.map(({ x }) => x), places.map(({ y }) => y)];
  const [left, top] = [Math.min(...xs) - margin, Math.min(...ys) - margin];
  return { x: left, y: top, width: Math.max(...xs) + margin - left, height: Math.max(...ys) + margin - top };
}

/** `widest` is the largest half-width as a share of the bone's length: beside the body, an arm would take it along. */
const LIMBS = [
  { slider: 'armSlim', from: JOINTS.shoulders, to: JOINTS.elbows, widest: 0.3 },
  { slider: 'armSlim', from: JOINTS.elbows, to: JOINTS.wrists, widest: 0.3 },
  { slider: 'thighSlim', from: JOINTS.hips, to: JOINTS.knees, widest: 0.26 },
  { slider: 'calfSlim', from: JOINTS.knees, to: JOINTS.ankles, widest: 0.26 },
] as const;
const LIMB_SLIM = 0.2;
/** In half-widths: what lies beside a limb is often the body. */
const LIMB_REACH = 1.5;

interface Limb {
  slider: (typeof LIMBS)[number]['slider'];
  start: Point;
  end: Point;
  halfWidth: number;
}

function seeLimbs(pose: BodyPoseGeom, joint: Body['joint'], aspect: number): Limb[] {
  return LIMBS.flatMap(({ slider, from, to, widest }) =>
    [0, 1].flatMap((side) => {
      const [start, end] = [joint(from[side]), joint(to[side])];
      if (!start || !end) return [];
      const length = Math.hypot(end.x - start.x, end.y - start.y);
      if (length < 0.01) return [];
      const across = { x: (start.y - end.y) / length, y: (end.x - start.x) / length };
      const halfWidth = limbHalfWidth(pose, aspect, start, end, across, widest * length);
      return [{ slider, start, end, halfWidth }];
    }),
  );
}

function slimLimb({ start, end, halfWidth }: Limb, strength: number): Part | null {
  if (strength <= 0) return null;
  const length = Math.hypot(end.x - start.x, end.y - start.y);
  const along = { x: (end.x - start.x) / length, y: (end.y - start.y) / length };
  const across = { x: -along.y, y: along.x };
  return {
    offsetAt(place) {
      const [x, y] = [place.x - start.x, place.y - start.y];
      const part = (x * along.x + y * along.y) / length;
      const aside = x * across.x + y * across.y;
      if (part <= 0 || part >= 1 || Math.abs(aside) >= LIMB_REACH * halfWidth) return STILL;
      const fade = smoothstep(0, 0.3, part) * (1 - smoothstep(0.7, 1, part));
      const moved = squeeze(aside, halfWidth, LIMB_SLIM * strength, fade);
      return { x: moved * across.x, y: moved * across.y };
    },
    within: boxOf([start, end], LIMB_REACH * halfWidth),
  };
}

/** From the bone to the nearer edge of the person, as it is along most of the limb. */
function limbHalfWidth(
  { maskData, maskWidth, maskHeight }: BodyPoseGeom,
  aspect: number,
  start: Point,
  end: Point,
  across: Point,
  widest: number,
): number {
  const mask = { data: maskData, width: maskWidth, height: maskHeight };
  const isPerson = (x: number, y: number) => planeValueAt(mask, x / aspect, y) > 0.5;
  const step = widest / 24;
  const widths = [0.3, 0.4, 0.5, 0.6, 0.7].map((part) => {
    const [x, y] = [start.x + (end.x - start.x) * part, start.y + (end.y - start.y) * part];
    let distance = 0;
    while (
      distance < widest &&
      isPerson(x + across.x * distance, y + across.y * distance) &&
      isPerson(x - across.x * distance, y - across.y * distance)
    )
      distance += step;
    return distance;
  });
  return Math.max(widest / 3, widths.sort((a, b) => a - b)[2]);
}

/** Of the legs' length. */
const MAX_STRETCH = 0.08;
/** How much of the stretch comes from above the hips. */
const FROM_ABOVE = 0.15;
/** Below the ankles, where the pose doesn't tell; of the legs' length. */
const FOOT = 0.1;
/** How much of the ground below may go. */
const FROM_GROUND = 0.5;
const REMAP_STEPS = 400;

/**
 * Whole rows move, or whole columns where the photo lies on its side: all that is straight stays straight. The feet keep
 * their height, and the ground below them gives way.
 */
function legRemap(pose: BodyPoseGeom, { joint, spine }: Body, aspect: number, strength: number) {
  const direction = spine ? { x: spine.to.x - spine.from.x, y: spine.to.y - spine.from.y } : { x: 0, y: 1 };
  const onSide = Math.abs(direction.x) > Math.abs(direction.y);
  const towardsEnd = (onSide ? direction.x : direction.y) > 0;
  const size = onSide ? aspect : 1;
  /** From the photo's edge beyond the head to the one beyond the feet. */
  const heightOf = ({ x, y }: Point) => {
    const height = onSide ? x : y;
    return towardsEnd ? height : size - height;
  };
  const seen = (joints: readonly number[]) => joints.flatMap((index) => joint(index) ?? []).map(heightOf);
  const mean = (heights: number[]) => heights.reduce((sum, height) => sum + height, 0) / heights.length;
  const line = (joints: readonly number[], told: number) => {
    const heights = seen(joints);
    return heights.length > 0 ? mean(heights) : !spine && told >= 0 ? told : NaN;
  };
  const hip = line(JOINTS.hips, pose.hipY);
  const ankle = line(JOINTS.ankles, pose.ankleY);
  const legs = ankle - hip;
  // Not where somebody kneels, lies or has the legs up, nor where the photo ends before the feet do.
  if (!(legs > (spine ? 0.6 * spine.length : 0.02)) || ankle >= size) return null;

  const feet = Math.min(
    size,
    Math.max(ankle + FOOT * legs, ...seen(JOINTS.feet).map((foot) => foot + 0.03 * legs)),
  );
  const ground = size - feet;
  const stretch = Math.min(strength * MAX_STRETCH * legs, (FROM_GROUND * ground) / (1 - FROM_ABOVE));
  if (stretch <= 0) return null;
  const lower = (1 - FROM_ABOVE) * stretch;
  const [start, end] = [hip + FROM_ABOVE * stretch, ankle - lower];
  const remap = (height: number) => {
    if (height <= hip) return (height / hip) * start;
    if (height <= ankle) return start + ((height - hip) / legs) * (end - start);
    if (height <= feet + lower) return height - lower;
    return feet + ((height - feet - lower) / (ground - lower)) * ground;
  };

  const moveOf = (place: Point) => {
    const height = clamp(heightOf(place), 0, size);
    return (remap(height) - height) * (towardsEnd ? 1 : -1);
  };
  const sourceOf = (place: Point): Point =>
    onSide ? { x: place.x + moveOf(place), y: place.y } : { x: place.x, y: place.y + moveOf(place) };
  const offsets = new Float32Array(4 * REMAP_STEPS);
  for (let step = 0; step < REMAP_STEPS; step++) {
    const share = step / (REMAP_STEPS - 1);
    const moved = moveOf(onSide ? { x: share * aspect, y: 0 } : { x: 0, y: share }) / size;
    const places = onSide ? [2 * step, 2 * (step + REMAP_STEPS)] : [4 * step + 1, 4 * step + 3];
    for (const at of places) offsets[at] = moved;
  }
  const [columns, rows] = onSide ? [REMAP_STEPS, 2] : [2, REMAP_STEPS];
  const photoToGrid = { a: columns - 1, b: 0, c: 0, d: rows - 1, e: 0, f: 0 };
  return { field: { photoToGrid, columns, rows, offsets }, sourceOf, longest: lower };
}
