import { join } from 'node:path';
import { clamp } from '#shared/clamp';
import { FACE_OVAL } from '#shared/face-geom';
import type { Point } from '#shared/rect';
import { reshapeResponse } from '../../src/main/editor/reshape/calibration';
import { jawWidth, meanOf, widthBetween } from '../../src/main/editor/reshape/evaluation';
import { buildTpsBackwardMap } from '../../src/main/editor/reshape/tps-regularized';
import {
  folderInRoot,
  photoPath,
  readFaces,
  REFERENCE_ASSET,
  setting,
  writeReport,
} from '../reshape-workspace';
import {
  faceRoiMeanAbs,
  openPicture,
  pixelAt,
  remapped,
  spread,
  withArrows,
  writePicture,
  type Picture,
  type Plane,
} from './offline';

const PRODUCT_CHEEKS = [123, 50, 205, 206, 216, 212, 92, 98, 352, 280, 425, 426, 436, 432, 322, 327];
const JAW_CORNERS = [234, 93, 132, 58, 454, 323, 361, 288];
const MASSETER = [123, 50, 205, 352, 280, 425];
const SLIM_CHEEKS = [
  [330, 329, 328, 326, 427, 411, 376, 352, 345, 372, 383, 353],
  [101, 100, 99, 97, 207, 187, 147, 123, 116, 143, 156, 124],
];
const SLIM_JAW = [454, 323, 361, 288, 397, 365, 379, 378, 400, 234, 93, 132, 58, 172, 136, 150, 149, 176];
const FOREHEAD = [10, 338, 297, 109, 67, 103, 54, 21, 162, 127];
const FACE_CENTRE = [1, 4, 5, 6, 168, 197, 195];
const NOSE_BRIDGE = [6, 197, 195, 5, 4, 1, 19, 94, 2];
const GONIAL = [93, 323, 132, 361];

type Handle = readonly [from: Point, to: Point];
type Landmarks = readonly Point[];

const CASES: Record<string, (landmarks: Landmarks) => Handle[]> = {
  B_pelluxHandles_tps_both1: (landmarks) => productHandles(landmarks, 1, 1),
  B_pelluxHandles_tps_face1: (landmarks) => productHandles(landmarks, 1, 0),
  C_faceslimHandles_tps_both1: (landmarks) => slimHandles(landmarks, { jaw: 1, cheeks: 1, width: 1 }),
  C_faceslimHandles_tps_faceLike1: (landmarks) => slimHandles(landmarks, { jaw: 0, cheeks: 1, width: 1 }),
  C_faceslimHandles_tps_jaw1: (landmarks) => slimHandles(landmarks, { jaw: 1, cheeks: 0, width: 0 }),
};

/** What two ways of placing handles make of one face, bent by the same thin plate. */
export async function run() {
  const image = setting('ALIGN_POC_IMAGE') ?? REFERENCE_ASSET;
  const picture = await openPicture(image, `missing image ${photoPath(image)}`);
  const [face] = await readFaces(image);
  if (!face) throw new Error(`${image}: no faces`);
  const { width, height } = picture;
  const landmarks = Array.from({ length: face.landmarks.length / 2 }, (_, i) => ({
    x: face.landmarks[2 * i] * width,
    y: face.landmarks[2 * i + 1] * height,
  }));
  const folder = await folderInRoot('align-poc');
  const write = (name: string, shown: Picture) => writePicture(shown, join(folder, `${name}.jpg`), 95);
  await write('before', picture);

  const cases: Record<string, ReturnType<typeof measure> & { faceRoiMeanAbs: number; handleCount: number }> =
    {};
  for (const [name, handlesOf] of Object.entries(CASES)) {
    const handles = handlesOf(landmarks);
    const way = await tpsWay(picture, handles);
    const places = {
      x: way.x.map((dx, i) => (i % width) - dx),
      y: way.y.map((dy, i) => Math.floor(i / width) - dy),
    };
    const after = await remapped(picture, places, 'cubic, mirrored about the last pixel');
    const moved = landmarks.map((point) => {
      const at = pixelAt(picture, point);
      return { x: point.x + way.x[at], y: point.y + way.y[at] };
    });
    const faceRoi = faceRoiMeanAbs(picture, after, landmarks);
    cases[name] = { ...measure(landmarks, moved), faceRoiMeanAbs: faceRoi, handleCount: handles.length };
    await write(name, after);
    await write(`${name}__handles`, await withArrows(picture, handles));
    const rounded = Object.entries(cases[name]).map(([key, value]) => [key, Number(value.toFixed(5))]);
    console.log(name, JSON.stringify(Object.fromEntries(rounded)));
  }

  const { B_pelluxHandles_tps_both1: b, C_faceslimHandles_tps_both1: c } = cases;
  const path = join(folder, 'BC-tps-metrics.json');
  await writeReport(path, {
    ...{ image, width, height },
    note: 'B=pellux-style handles+TPS; C=FaceSlim-style handles+TPS (reimplemented)',
    cases,
    verdictPartial: {
      jawShrink_B_both: b.jawWidthShrinkRatio,
      jawShrink_C_both: c.jawWidthShrinkRatio,
      cheekShrink_B_both: b.midCheekShrinkPx,
      cheekShrink_C_both: c.midCheekShrinkPx,
      gonial_B_both: b.gonialInwardMeanPx,
      gonial_C_both: c.gonialInwardMeanPx,
      pointGapReading: readPointGap(b.jawWidthShrinkRatio, c.jawWidthShrinkRatio),
    },
  });
  console.log(`wrote ${path}`);
}

/** Toward the face's middle, in x. */
const inward = (landmarks: Landmarks, { x }: Point) => (x < landmarks[4].x ? 1 : -1);

function measure(before: Landmarks, moved: Landmarks) {
  const [jawBefore, jawAfter] = [before, moved].map(jawWidth);
  const [cheekBefore, cheekAfter] = [before, moved].map((points) => widthBetween(points, SLIM_CHEEKS));
  return {
    jawWidthBeforePx: jawBefore,
    jawWidthAfterPx: jawAfter,
    jawWidthShrinkPx: jawBefore - jawAfter,
    jawWidthShrinkRatio: (jawBefore - jawAfter) / Math.max(jawBefore, 1e-6),
    midCheekWidthBeforePx: cheekBefore,
    midCheekWidthAfterPx: cheekAfter,
    midCheekShrinkPx: cheekBefore - cheekAfter,
    gonialInwardMeanPx: meanOf(GONIAL.map((i) => inward(before, before[i]) * (moved[i].x - before[i].x))),
  };
}

function readPointGap(b: number, c: number): string {
  if (c > 1.25 * b) return 'C_much_stronger_than_B → denser FaceSlim-style points drive strength';
  if (b > 1.25 * c)
    return 'B_much_stronger_than_C → Pellux V handles already aggressive; FaceSlim-style is milder/smoother (commercial envelope), not raw power';
  return c > 1.08 * b
    ? 'C_moderately_stronger_than_B → points matter'
    : 'C_similar_to_B → point style not the main strength gap on this image';
}

const faceWidthOf = (landmarks: Landmarks) => Math.max(Math.abs(landmarks[454].x - landmarks[234].x), 1);

/** The product's slimming of face and jaw in its simplest form. */
function productHandles(landmarks: Landmarks, slimFace: number, slimJaw: number): Handle[] {
  const top = landmarks[10].y;
  const width = faceWidthOf(landmarks);
  const height = Math.max(Math.abs(landmarks[152].y - top), 1);
  const apex = { x: landmarks[4].x, y: landmarks[152].y - 0.03 * height };
  const moves = new Map<number, Point>();
  const moveOf = (i: number) => moves.get(i) ?? { x: 0, y: 0 };
  /** The lower, the more, but for the chin. */
  const weightOf = ({ y }: Point) => {
    const t = clamp((y - top) / height, 0, 1.2);
    if (t < 0.26) return 0.06 + (0.32 * t) / 0.26;
    return t < 0.7 ? 0.38 + (0.9 * (t - 0.26)) / 0.44 : 1.28 - 0.42 * Math.min((t - 0.7) / 0.38, 1);
  };

  if (slimFace > 0) {
    const reach = 0.24 * width * reshapeResponse(clamp(slimFace, 0, 1));
    for (const i of [...FACE_OVAL, ...PRODUCT_CHEEKS, ...MASSETER, ...JAW_CORNERS]) {
      const way = reach * weightOf(landmarks[i]);
      const [tx, ty] = [apex.x - landmarks[i].x, apex.y - landmarks[i].y];
      const length = Math.max(Math.hypot(tx, ty), 1);
      const x = inward(landmarks, landmarks[i]) * way + (tx / length) * way * 0.28 * 0.62;
      const y = (ty / length) * way * 0.28 * 0.38;
      const known = moveOf(i);
      moves.set(i, {
        x: Math.abs(x) > Math.abs(known.x) ? x : known.x,
        y: Math.abs(y) > Math.abs(known.y) ? y : known.y,
      });
    }
  }
  if (slimJaw > 0) {
    const reach = 0.19 * width * reshapeResponse(clamp(slimJaw * (1 - 0.08 * slimFace), 0, 1));
    const groups: [readonly number[], number][] = [
      [FACE_OVAL, 1],
      [JAW_CORNERS, 1.15],
      [MASSETER, 0.85],
    ];
    for (const [group, share] of groups) {
      for (const i of group) {
        const side = inward(landmarks, landmarks[i]);
        const wanted = reach * share * weightOf(landmarks[i]);
        const known = moveOf(i);
        const missing = Math.max(0, wanted - Math.max(0, side * known.x));
        const more = slimFace > 0 ? Math.max(0.45 * wanted, missing) : wanted;
        moves.set(i, { x: known.x + side * more, y: known.y });
      }
    }
  }

  const moved = [...moves].filter(([, { x, y }]) => Math.hypot(x, y) >= 1e-6);
  const anchors = new Set([...NOSE_BRIDGE, ...FOREHEAD]);
  for (const [i] of moved) anchors.delete(i);
  return [
    ...moved.map(([i, { x, y }]): Handle => [landmarks[i], { x: landmarks[i].x + x, y: landmarks[i].y + y }]),
    ...[...anchors].map((i) => pin(landmarks[i])),
  ];
}

const pin = (place: Point): Handle => [place, place];

const BORDER = 80;

/** Rows of handles that all pull toward the face's middle. */
function slimHandles(landmarks: Landmarks, strengths: Record<'jaw' | 'cheeks' | 'width', number>): Handle[] {
  const centre = {
    x: meanOf(FACE_CENTRE.map((i) => landmarks[i].x)),
    y: meanOf(FACE_CENTRE.map((i) => landmarks[i].y)),
  };
  const width = faceWidthOf(landmarks);
  const pulled = (group: readonly number[], strength: number) =>
    (strength > 0.01 ? group : []).flatMap((i): Handle[] => {
      const from = landmarks[i];
      const [x, y] = [centre.x - from.x, centre.y - from.y];
      const distance = Math.hypot(x, y);
      if (distance < 1) return [];
      const way = (strength * Math.min(distance / (0.45 * width), 1) * 0.065 * width) / distance;
      return [[from, { x: from.x + x * way, y: from.y + y * way }]];
    });
  const [xs, ys] = [landmarks.map(({ x }) => x), landmarks.map(({ y }) => y)];
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  const border = [
    ...[left - BORDER, right + BORDER].flatMap((x) => [top - BORDER, bottom + BORDER].map((y) => ({ x, y }))),
    ...[top - 2 * BORDER, bottom + 2 * BORDER].map((y) => ({ x: centre.x, y })),
    ...[left - 2 * BORDER, right + 2 * BORDER].map((x) => ({ x, y: centre.y })),
  ];
  return [
    ...pulled(SLIM_JAW, strengths.jaw),
    ...pulled(SLIM_CHEEKS.flat(), strengths.cheeks),
    ...pulled(
      FACE_OVAL.filter((i) => !FOREHEAD.includes(i)),
      strengths.width,
    ),
    ...[...NOSE_BRIDGE, ...FOREHEAD].map((i) => pin(landmarks[i])),
    ...border.map(pin),
  ];
}

const SMOOTHING = 8;
const STEP = 4;

/** How far a thin plate through the handles takes each pixel. */
async function tpsWay(picture: Picture, handles: readonly Handle[]): Promise<Plane> {
  const plate = buildTpsBackwardMap(
    handles.map(([from]) => from.x),
    handles.map(([from]) => from.y),
    handles.map(([from, to]) => to.x - from.x),
    handles.map(([from, to]) => to.y - from.y),
    handles.length,
    SMOOTHING,
  );
  if (!plate) throw new Error('the handles span no plane');
  const [columns, rows] = [Math.ceil(picture.width / STEP), Math.ceil(picture.height / STEP)];
  const way = { x: new Float32Array(columns * rows), y: new Float32Array(columns * rows) };
  for (let at = 0; at < columns * rows; at++)
    [way.x[at], way.y[at]] = plate.sample(STEP * (at % columns), STEP * Math.floor(at / columns));
  return { x: await spread(way.x, columns, picture), y: await spread(way.y, columns, picture) };
}
