import { refineMask } from '#pellux-native';
import type { FaceBox } from '#shared/face-box';
import type { FaceGeom } from '#shared/face-geom';
import type { SkinAlphaGridLike } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { runModelTask } from '../../ai/model-process';
import { buildFacialFeatureMask, hasMesh } from '../face-fix';
import { skinRetouchOnnxPath } from '../skin-retouch-model';
import { boxesWithoutMesh, featuresOfBox, keepOff, outlinedFeatures } from './face-features';
import type { Finder } from './finder';
import { fitFrame } from './frames';

/** The grid without the features of all faces, those in profile too. */
export function withoutFeatures(
  { data, width, height }: SkinAlphaGridLike,
  faces: readonly FaceGeom[],
  boxes: readonly FaceBox[],
): SkinAlphaGridLike {
  const size = { width, height };
  const meshes = faces.filter(hasMesh);
  const bare = buildFacialFeatureMask(meshes, width, height);
  for (const face of meshes) keepOff(bare, size, outlinedFeatures(face, size));
  for (const box of boxesWithoutMesh(boxes, meshes)) keepOff(bare, size, featuresOfBox(box, size));
  for (let cell = 0; cell < bare.length; cell++) bare[cell] *= data[cell];
  return { data: bare, ...size };
}

/** Fine enough for a collar, a strand of hair or the edge of a lip. */
const LONG_EDGE = 1024;

/** The grid with the photo's own edges. */
export async function refineSkin(photo: RgbFrame, skin: SkinAlphaGridLike): Promise<SkinAlphaGridLike> {
  const { rgb, width, height } = await fitFrame(photo, LONG_EDGE);
  return refineMask(rgb, width, height, skin);
}

export const bareSkin: Finder<'bareSkin'> = {
  from: ['skin', 'faces', 'faceBoxes'],
  async find(photo, { skin, faces, faceBoxes }) {
    if (skin === undefined) throw new Error('skin is not known');
    if (!skin) return null;
    const without = (grid: SkinAlphaGridLike) => withoutFeatures(grid, faces ?? [], faceBoxes ?? []);
    // Where lips or eyes have nearly the colour of skin, the finer mask takes them in again.
    return without(await refineSkin(photo, without(skin)));
  },
};

/** Far beyond what a large group takes on a busy machine. */
const TIMEOUT_MS = 3 * 60_000;

export const skinRetouch: Finder<'skinRetouch'> = {
  detailed: true,
  from: ['bareSkin', 'faceBoxes'],
  async find(photo, { bareSkin, faceBoxes }, signal) {
    if (bareSkin === undefined) throw new Error('skin is not known');
    if (!bareSkin) return null;
    return runModelTask('findSkinRetouch', [photo, bareSkin, faceBoxes ?? [], skinRetouchOnnxPath()], {
      signal,
      timeoutMs: TIMEOUT_MS,
    });
  },
};
