import { framePicture } from '#pellux-native';
import type { FramePlacement } from '#shared/color-grade-types';
import { faceLandmarkCount, faceLandmarkX, faceLandmarkY, type FaceGeom } from '#shared/face-geom';
import type { FaceReshapePersonGroup } from '#shared/process-params';
import type { Size } from '#shared/rect';
import { modelPath } from '../ai/model-files';
import { runModel } from '../ai/run-model';
import { planarFrame } from './findings/tensors';

export { mergeFaceGroupTags } from '#shared/process-params';

/** In years: who is younger counts as a child. */
export const CHILD_AGE_THRESHOLD = 13;

const CROP = 224;
/** How much of the picture the model sees, in lengths of the face. */
const MARGIN = 1.25;
const [FOREHEAD, CHIN] = [10, 152];

/**
 * Whose face it is, by its place in the list; one without a mesh is left out. Holds up the event loop: it is a task of
 * the process for models.
 */
export async function classifyFaceGroupsRgb(
  rgb: Float32Array,
  width: number,
  height: number,
  faces: readonly FaceGeom[],
): Promise<Record<string, FaceReshapePersonGroup>> {
  const groups: Record<string, FaceReshapePersonGroup> = {};
  for (const [index, face] of faces.entries()) {
    if (faceLandmarkCount(face) <= CHIN) continue;
    const crop = await framePicture(rgb, width, height, uprightCrop(face, { width, height }));
    const input = planarFrame({ rgb: crop, width: CROP, height: CROP });
    const { fc1 } = await runModel(modelPath('face-attr/genderage.onnx'), { face: input }, ['fc1']);
    groups[index] = predictGroupFromFc1(fc1.data).group;
  }
  return groups;
}

/** Female logit, male logit, age / 100. */
export function predictGroupFromFc1([female, male, age]: ArrayLike<number> & Iterable<number>) {
  return {
    group: mapGenderAgeToGroup(female, male, age),
    gender: female >= male ? 0 : 1,
    age: Math.round(age * 100),
  };
}

export function mapGenderAgeToGroup(female: number, male: number, age: number): FaceReshapePersonGroup {
  if (Math.round(age * 100) < CHILD_AGE_THRESHOLD) return 'child';
  return female >= male ? 'female' : 'male';
}

/** A square round the face, its forehead above its chin however the head or the photo lies. */
function uprightCrop(face: FaceGeom, { width, height }: Size): FramePlacement {
  const points = Array.from({ length: faceLandmarkCount(face) }, (_, index) => ({
    x: faceLandmarkX(face, index) * width,
    y: faceLandmarkY(face, index) * height,
  }));
  const [top, chin] = [points[FOREHEAD], points[CHIN]];
  const length = Math.hypot(chin.x - top.x, chin.y - top.y) || 1;
  const down = { x: (chin.x - top.x) / length, y: (chin.y - top.y) / length };
  const span = (values: number[]) => {
    const [least, most] = [Math.min(...values), Math.max(...values)];
    return { middle: (least + most) / 2, length: most - least };
  };
  const across = span(points.map(({ x, y }) => x * down.y - y * down.x));
  const along = span(points.map(({ x, y }) => x * down.x + y * down.y));
  const scale = CROP / (MARGIN * Math.max(across.length, along.length, 1));
  return {
    frameWidth: CROP,
    frameHeight: CROP,
    toFrame: {
      a: scale * down.y,
      b: scale * down.x,
      c: -scale * down.x,
      d: scale * down.y,
      e: CROP / 2 - scale * across.middle,
      f: CROP / 2 - scale * along.middle,
    },
  };
}
