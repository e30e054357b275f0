import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { format, resolveConfig } from 'prettier';
import type { FaceGeom } from '#shared/face-geom';
import { FACE_RESHAPE_DEFAULTS, type FaceReshapeProcessParams } from '#shared/process-params';
import { RESHAPE_CALIBRATION_VERSION } from '#shared/reshape-engine';
import { EAR_ROOT_L, EAR_ROOT_R } from '../src/main/editor/reshape/ear-neck-follow';
import { reshapeGridSize } from '../src/main/editor/reshape/level-of-detail';
import { planFaceReshape } from '../src/main/editor/reshape/plan';
import { defaultReshapeGoldDir, loadJsonFile } from '../src/main/editor/reshape/quality-metrics';
import { AS_FOUND, carryFurther } from '../src/main/editor/stages/carry';
import { warpOf } from '../src/main/editor/stages/warp-fields';
import { isTwoWay } from '../tests/support/face-mesh';
import { PHOTO } from './drawn-scorecard';
import { HEAVY, readFaces, REFERENCE_ASSET, SCORECARD_ASSETS } from './reshape-workspace';

/** Contour, brows, eyes, nose, cheeks and lips: enough for each slider to show. */
const LANDMARKS = [
  10, 152, 234, 454, 172, 397, 21, 116, 205, 105, 55, 33, 133, 159, 145, 4, 129, 2, 61, 0, 17,
];

/** How far beside each ear's root its places lie, in face widths: on the ear, at its edge, and in the hair behind it. */
const BESIDE_EARS = [0.06, 0.12, 0.2];

const PLACES = [
  ...LANDMARKS.map((i) => `landmark ${i}`),
  ...BESIDE_EARS.flatMap((away) => [
    `${away} beside the left ear's root`,
    `${away} beside the right ear's root`,
  ]),
];

interface ReferenceCases {
  calibrationVersion: string;
  places: string[];
  /** How far each place by the first face goes right and down, in tenths of a thousandth of the face's width. */
  cases: Record<string, number[]>;
}

const PATH = join(defaultReshapeGoldDir(), 'e0-reference-align-cases.json');

/** From here on, whoever flips between the two pictures sees it. */
const VISIBLE = 30;
/** What another processor's last digits make of it. */
const SAME = 1;

/** Every slider at several strengths, and a strong look on each picture. */
async function measureCases(): Promise<ReferenceCases['cases']> {
  const [face] = await readFaces(REFERENCE_ASSET);
  const sliders = Object.keys(FACE_RESHAPE_DEFAULTS).flatMap((key) =>
    (isTwoWay(key) ? [-1, 0.5, 1] : [0.25, 0.5, 1]).map(
      (value) => [`${key} ${value}`, movesOf([face], { [key]: value })] as const,
    ),
  );
  const looks = SCORECARD_ASSETS.map(
    async (asset) => [`heavy ${asset}`, movesOf(await readFaces(asset), HEAVY)] as const,
  );
  return Object.fromEntries([...sliders, ...(await Promise.all(looks))]);
}

function movesOf(faces: readonly FaceGeom[], sliders: Partial<FaceReshapeProcessParams>): number[] {
  const params = { ...FACE_RESHAPE_DEFAULTS, ...sliders };
  const grid = reshapeGridSize(PHOTO.width, PHOTO.height);
  const fields = planFaceReshape({ faces, photo: PHOTO, params, grid, options: {} });
  const [{ landmarks, width }] = faces;
  const places = placesBy(landmarks);
  const moved = carryFurther(AS_FOUND, warpOf(fields)).points(places);
  const size = [PHOTO.width, PHOTO.height];
  return Array.from(places, (value, at) =>
    Math.round((10_000 * (moved[at] - value) * size[at % 2]) / (width * PHOTO.width)),
  );
}

/** In the order of `PLACES`. */
function placesBy(landmarks: Float32Array): Float32Array {
  const at = (i: number) => [landmarks[2 * i], landmarks[2 * i + 1]];
  const [left, right] = [at(EAR_ROOT_L), at(EAR_ROOT_R)];
  const beyond = (root: number[], other: number[], away: number) =>
    root.map((value, axis) => value + away * (value - other[axis]));
  const ears = BESIDE_EARS.flatMap((away) => [...beyond(left, right, away), ...beyond(right, left, away)]);
  return Float32Array.from([...LANDMARKS.flatMap(at), ...ears]);
}

export async function renewCases() {
  const cases = await measureCases();
  const content = { calibrationVersion: RESHAPE_CALIBRATION_VERSION, places: PLACES, cases };
  const text = JSON.stringify(content satisfies ReferenceCases);
  await writeFile(PATH, await format(text, { ...(await resolveConfig(PATH)), filepath: PATH }));
}

/** Tells each case that comes out otherwise than it once did, and answers how many anyone would see. */
export async function compareCases(): Promise<number> {
  const known = loadJsonFile<ReferenceCases>(PATH);
  const now = await measureCases();
  let [changed, visible] = [0, 0];
  for (const [name, moves] of Object.entries(now)) {
    const before = moves.map((_, at) => known.cases[name]?.[at] ?? 0);
    const away = PLACES.map((_, i) =>
      Math.hypot(moves[2 * i] - before[2 * i], moves[2 * i + 1] - before[2 * i + 1]),
    );
    const most = Math.max(...away);
    if (most <= SAME * Math.SQRT2) continue;
    changed++;
    if (most >= VISIBLE) visible++;
    const length = (values: number[]) => values.reduce((sum, value) => sum + Math.abs(value), 0);
    const strength = length(before) > 0 ? `${((100 * length(moves)) / length(before)).toFixed()} %` : 'new';
    console.log(
      `${most >= VISIBLE ? 'VISIBLE' : 'hardly '} ${name.padEnd(38)} strength ${strength.padStart(6)}, ` +
        `up to ${(most / 100).toFixed(2)} % of the face's width (${PLACES[away.indexOf(most)]})`,
    );
  }
  console.log(
    `${Object.keys(now).length} cases: ${changed} changed since ${known.calibrationVersion} was recorded, ${visible} visibly`,
  );
  return visible;
}
