/*
 * Finds corrections of light on faces and necks: for shine, dark circles and neck lines. Each
 * finder prepares the skin its tool may touch and passes it to the common find, which sketches the
 * faces and has the native module work within patches made from them. withoutFaces and onFaces
 * split one skin grid into what lies off the faces and what lies on them, so a change to the
 * outlines shifts both shine and neck lines.
 */
import { findFaceLight, type FaceTool } from '#pellux-native';
import { FACE_OVAL } from '#shared/face-geom';
import type { Findings } from '#shared/findings';
import type { LightCorrection } from '#shared/light-correction';
import type { MattePlane, SkinAlphaGridLike } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { planeValueAt } from '#shared/plane-value';
import { smoothstep } from '#shared/ramps';
import { facePatches, hasMesh } from '../face-fix';
import { refineSkin } from './bare-skin';
import { boxesWithoutMesh, keepOff, meshPoints, type Feature } from './face-features';
import { sketchOfBox, sketchOfMesh } from './face-sketch';
import type { Finder } from './finder';

async function find(
  tool: FaceTool,
  photo: RgbFrame,
  skin: SkinAlphaGridLike | null | undefined,
  { faces, faceBoxes }: Findings,
): Promise<readonly LightCorrection[] | null> {
  // Callers pass undefined through their `&&`, so skin not yet looked for fails here, while null
  // ends below as nothing found.
  if (skin === undefined) throw new Error('skin is not known');
  const meshes = (faces ?? []).filter(hasMesh);
  // A box counts only if its centre lies in no mesh, so that no face is sketched twice; one
  // without landmarks gives no sketch and drops out.
  const sketches = [
    ...meshes.map((face) => sketchOfMesh(face, photo)),
    ...boxesWithoutMesh(faceBoxes ?? [], meshes).flatMap((box) => sketchOfBox(box, photo) ?? []),
  ];
  if (!skin || sketches.length === 0) return null;
  const { rgb, width, height } = photo;
  return findFaceLight(tool, rgb, width, height, facePatches(tool, sketches, skin, photo));
}

export const shine: Finder<'shine'> = {
  detailed: true,
  from: ['skin', 'parts', 'faces', 'faceBoxes'],
  async find(photo, known) {
    // A white collar looks like shine.
    const skin = known.skin && onFaces(await refineSkin(photo, known.skin), known);
    if (skin && known.parts) leaveOutHair(skin, known.parts.hair);
    return find('shine', photo, skin, known);
  },
};

export const darkCircles: Finder<'darkCircles'> = {
  detailed: true,
  // Without the features of a face, all that lies around its eyes would be missing.
  from: ['skin', 'faces', 'faceBoxes'],
  find: (photo, known) => find('darkCircles', photo, known.skin, known),
};

export const neckLines: Finder<'neckLines'> = {
  detailed: true,
  from: ['bareSkin', 'faces', 'faceBoxes'],
  find: (photo, known) => find('neck', photo, known.bareSkin && withoutFaces(known.bareSkin, known), known),
};

function onFaces(skin: SkinAlphaGridLike, known: Findings): SkinAlphaGridLike {
  const { data, ...size } = withoutFaces(skin, known);
  // What is left off the faces is taken from the whole: skin of 0.8 with 0.2 left there gives 0.6
  // on the face.
  for (let cell = 0; cell < data.length; cell++) data[cell] = skin.data[cell] - data[cell];
  return { data, ...size };
}

/** White hair looks like shine too. */
function leaveOutHair({ data, width, height }: SkinAlphaGridLike, hair: MattePlane) {
  for (let row = 0, cell = 0; row < height; row++) {
    for (let column = 0; column < width; column++, cell++) {
      if (data[cell] === 0) continue;
      // The planes may differ in size, so the hair is looked up by the cell's centre as a share of
      // the edges.
      const isHair = planeValueAt(hair, (column + 0.5) / width, (row + 0.5) / height);
      // Hair up to 0.1 changes nothing, 0.3 halves the skin, and from 0.5 on none is left.
      data[cell] *= 1 - smoothstep(0.1, 0.5, isHair);
    }
  }
}

function withoutFaces({ data, width, height }: SkinAlphaGridLike, { faces, faceBoxes }: Findings) {
  const size = { width, height };
  const meshes = (faces ?? []).filter(hasMesh);
  const outlines = [
    ...meshes.flatMap((face): Feature[] => {
      const wide = face.width * width;
      return [
        { path: meshPoints(face, size, FACE_OVAL), closed: true, reach: 0.08 * wide },
        // A mesh ends below the hairline.
        { path: meshPoints(face, size, [54, 10, 284]), core: 0.1 * wide, reach: 0.25 * wide },
      ];
    }),
    ...boxesWithoutMesh(faceBoxes ?? [], meshes).map(({ left, top, right, bottom }): Feature => {
      const [x, y] = [((left + right) / 2) * width, ((top + bottom) / 2) * height];
      // Half the box's width in cells: for a box 100 wide the skin is gone within 45 of its centre
      // and untouched from 57.5 on.
      const reach = ((right - left) / 2) * width;
      return { path: [{ x, y }], core: 0.9 * reach, reach: 1.15 * reach };
    }),
  ];
  // keepOff writes into its mask, and onFaces still needs the grid as it was, hence the copy.
  const neck = data.slice();
  keepOff(neck, size, outlines);
  return { data: neck, ...size };
}
