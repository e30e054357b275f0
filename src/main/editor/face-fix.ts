import {
  correctLight,
  findFaceLight,
  type CorrectionShare,
  type FacePatch,
  type FaceTool,
} from '#pellux-native';
import { clamp } from '#shared/clamp';
import { faceLandmarkCount, type FaceGeom } from '#shared/face-geom';
import type { LightCorrection } from '#shared/light-correction';
import type { SkinAlphaGridLike } from '#shared/matte-types';
import type { Point, Size } from '#shared/rect';
import { between, distance, keepOff, meshPoints, type Feature } from './findings/face-features';
import { sketchOfMesh, type FaceSketch } from './findings/face-sketch';

const L_EYE_OUT = 33;
const L_EYE_IN = 133;
const L_EYE_TOP = 159;
const L_EYE_BOT = 145;
const R_EYE_OUT = 263;
const R_EYE_IN = 362;
const R_EYE_TOP = 386;
const R_EYE_BOT = 374;
const MOUTH_L = 61;
const MOUTH_R = 291;
const NOSE_ALA_L = 98;
const NOSE_ALA_R = 327;
const BROWS = [
  [70, 63, 105, 66, 107, 55, 65, 52, 53, 46],
  [300, 293, 334, 296, 336, 285, 295, 282, 283, 276],
];

/** An eye is felt this many of its radii around its centre. */
const FEATHER_EYE_HI = 1.6;
const MESH_POINTS = 468;

export const hasMesh = (face: FaceGeom): boolean => faceLandmarkCount(face) >= MESH_POINTS;

/** How much of its treatment skin keeps near eyes, brows, lips and nostrils: 0 at each of them, 1 away from all. */
export function buildFacialFeatureMask(
  faces: readonly FaceGeom[],
  width: number,
  height: number,
): Float32Array {
  const mask = new Float32Array(width * height).fill(1);
  for (const face of faces.filter(hasMesh))
    keepOff(mask, { width, height }, featuresOf(face, { width, height }));
  return mask;
}

function featuresOf(face: FaceGeom, grid: Size): Feature[] {
  const at = (...indices: number[]) => meshPoints(face, grid, indices);
  const eyes = [at(L_EYE_OUT, L_EYE_IN, L_EYE_TOP, L_EYE_BOT), at(R_EYE_OUT, R_EYE_IN, R_EYE_TOP, R_EYE_BOT)];
  const eyeWidth = Math.max(...eyes.map(([outer, inner]) => distance(outer, inner)));
  return [
    ...eyes.map(([outer, inner, top, bottom]) => ({
      path: [between(between(outer, inner), between(top, bottom))],
      reach: FEATHER_EYE_HI * 0.95 * 0.6 * distance(outer, inner),
    })),
    ...BROWS.map((arc) => ({ path: at(...arc), closed: true, reach: 0.35 * eyeWidth })),
    { path: at(MOUTH_L, MOUTH_R), reach: 0.6 * eyeWidth },
    ...at(NOSE_ALA_L, NOSE_ALA_R).map((wing) => ({ path: [wing], reach: 0.3 * eyeWidth })),
  ];
}

/** Larger faces are looked at in this size. */
const INFER_EDGE = 512;
/** Of the face's longer side. */
const MARGIN = 0.08;

/** In stops. White light is that much bluer than dark skin. */
const RANGES: Record<FaceTool, number> = { shine: 3, darkCircles: 1, neck: 1 };

/** Takes shine and dark circles off the faces of one frame, or answers the very buffer given. */
export function applyFaceFix(
  rgb: Float32Array,
  width: number,
  height: number,
  skin: SkinAlphaGridLike,
  faces: readonly FaceGeom[],
  deoil: number,
  darkCircle: number,
): Float32Array {
  const frame = { rgb, width, height };
  const sketches = faces.filter(hasMesh).map((face) => sketchOfMesh(face, frame));
  if (sketches.length === 0 || skin.data.length === 0) return rgb;
  const find = (tool: FaceTool, strength: number) =>
    strength > 0
      ? findFaceLight(tool, rgb, width, height, facePatches(tool, sketches, skin, frame), { atOnce: true })
      : [];
  const shares = [
    ...sharesOf(find('shine', deoil), deoil),
    ...sharesOf(find('darkCircles', darkCircle), darkCircle),
  ];
  return correctLight(rgb, width, height, shares, { atOnce: true });
}

export const sharesOf = (corrections: readonly LightCorrection[], strength: number): CorrectionShare[] =>
  corrections.flatMap((correction) =>
    correction.full && strength > 0.5
      ? [
          { correction, strength: 1 - strength },
          { correction: correction.full, strength: 2 * strength - 1 },
        ]
      : { correction, strength },
  );

/** What each tool looks at: the face itself, or the neck below it. */
export function facePatches(
  tool: FaceTool,
  faces: readonly FaceSketch[],
  skin: SkinAlphaGridLike,
  frame: Size,
): FacePatch[] {
  return faces.flatMap((face) => {
    const bounds = tool === 'neck' ? boundsOfNeck(face) : boundsOfFace(face, tool === 'shine');
    const x = clamp(Math.floor(bounds.left), 0, frame.width);
    const y = clamp(Math.floor(bounds.top), 0, frame.height);
    const area = {
      x,
      y,
      width: clamp(Math.ceil(bounds.right), x, frame.width) - x,
      height: clamp(Math.ceil(bounds.bottom), y, frame.height) - y,
    };
    if (area.width < 8 || area.height < 8) return [];
    const scale = Math.min(1, INFER_EDGE / Math.max(area.width, area.height));
    const columns = Math.round(area.width * scale);
    const rows = Math.round(area.height * scale);
    const cell = (point: Point) => [(point.x - x) * scale, (point.y - y) * scale];
    return {
      area,
      columns,
      rows,
      skin,
      face: face.width * scale,
      range: RANGES[tool],
      marks: Float32Array.from(
        [...marksOf(tool, face), ...marksOfOthers(tool, face, faces)].flatMap(([from, to, core, reach]) => [
          ...cell(from),
          ...cell(to),
          core * scale,
          reach * scale,
        ]),
      ),
      eyes: Float32Array.from(
        face.eyes.flatMap(({ outer, inner, below }) => {
          const eye = distance(outer, inner);
          const [u, v] = [(inner.x - outer.x) / eye, (inner.y - outer.y) / eye];
          const middle = between(outer, inner);
          // From the line between its corners down the face, whichever way that is turned.
          const lid = (below.y - middle.y) * u - (below.x - middle.x) * v;
          const depth = lid + Math.sign(lid) * 0.22 * eye;
          const centre = { x: middle.x - v * depth, y: middle.y + u * depth };
          return [...cell(centre), 0.95 * eye * scale, 0.5 * eye * scale, u, v];
        }),
      ),
    };
  });
}

type Mark = [from: Point, to: Point, core: number, reach: number];

function marksOf(tool: FaceTool, { eyes, brows, mouth, nostrils, width }: FaceSketch): Mark[] {
  if (tool === 'neck') return [];
  const eyeWidth = Math.max(...eyes.map(({ outer, inner }) => distance(outer, inner)));
  const mouthWidth = distance(...mouth);
  const marks = [
    ...eyes.flatMap((eye) => marksOfEye(tool, eye, eyeWidth)),
    [...mouth, 0.2 * mouthWidth, 0.4 * mouthWidth] as Mark,
    ...nostrils.map((wing): Mark => [wing, wing, 0.025 * width, 0.07 * width]),
  ];
  if (tool === 'darkCircles') return marks;
  return brows.reduce((all, { line, reach: hairs }, index) => {
    const { outer, inner } = eyes[index];
    const brow = line.slice(1).map((to, at): Mark => [line[at], to, 0.7 * hairs, 1.5 * hairs]);
    // Lids have a colour of their own.
    const [from, to] = [between(outer, line[0]), between(inner, line.at(-1)!)];
    return [...all, ...brow, [between(from, to, 0.25), to, 0.16 * eyeWidth, 0.3 * eyeWidth]];
  }, marks);
}

function marksOfEye(tool: FaceTool, { outer, inner, below }: FaceSketch['eyes'][number], width: number) {
  if (tool === 'shine') return [[between(outer, inner, 0.2), inner, 0.2 * width, 0.36 * width] as Mark];
  // Dark circles begin at the very lid, also beside the eye's corners.
  const within = [between(outer, below), between(inner, below)] as const;
  const lines = [[outer, inner], within, [outer, below], [below, inner]] as const;
  return lines.map(([from, to]): Mark => [from, to, 0.03 * width, 0.09 * width]);
}

/** Each place is changed for one face alone. */
const marksOfOthers = (tool: FaceTool, face: FaceSketch, faces: readonly FaceSketch[]) =>
  faces
    .filter((other) => other !== face)
    .map((other): Mark => {
      const { left, top, right, bottom } = tool === 'neck' ? boundsOfNeck(other) : other;
      const centre = { x: (left + right) / 2, y: (top + bottom) / 2 };
      return [centre, centre, 0.4 * other.width, 0.7 * other.width];
    });

/** A mesh ends below the hairline. */
function boundsOfFace({ left, top, right, bottom, eyes, chin }: FaceSketch, withForehead: boolean) {
  const margin = MARGIN * Math.max(right - left, bottom - top);
  const crown = between(chin, middleOf(eyes), withForehead ? 2 : 1);
  return {
    left: Math.min(left, crown.x) - margin,
    top: Math.min(top, crown.y) - margin,
    right: Math.max(right, crown.x) + margin,
    bottom: Math.max(bottom, crown.y) + margin,
  };
}

const middleOf = ([one, other]: FaceSketch['eyes']) =>
  between(between(one.outer, one.inner), between(other.outer, other.inner));

/** A square that begins at the jaw, on whichever side of the face that lies. */
function boundsOfNeck({ chin, eyes, width }: FaceSketch) {
  const brow = middleOf(eyes);
  const length = distance(brow, chin) || 1;
  const centre = between(brow, chin, 1 + (0.45 * width) / length);
  const half = 0.8 * width;
  return { left: centre.x - half, right: centre.x + half, top: centre.y - half, bottom: centre.y + half };
}
