import type { FaceGeom } from '#shared/face-geom';
import type { Findings } from '#shared/findings';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import type { Carry } from './stages/carry';

export { maskNeedsFromLayers } from '#shared/local-mask-needs';

/** Where they lie in the picture by now: whoever has bent it has taken them along. */
export function localMaskSources(
  findings: Findings,
  carry: Carry,
  selections: Readonly<Record<string, MattePlane>> = {},
): LocalMaskSources {
  const plane = (found: MattePlane | null | undefined) => (found ? carry.plane(found) : null);
  const { person, sky, skin, skinByColour, faces } = findings;
  return {
    personMask: plane(person),
    skyMatte: plane(sky),
    skinAlpha: plane(skin ?? skinByColour),
    faceGeoms: facesIn(faces ?? [], carry),
    artifacts: Object.fromEntries(Object.entries(selections).map(([id, found]) => [id, carry.plane(found)])),
  };
}

const carried = new WeakMap<Carry, WeakMap<object, FaceGeom[]>>();

/** The same list for the same picture: masks are made of it. */
function facesIn(faces: readonly FaceGeom[], carry: Carry): FaceGeom[] {
  let known = carried.get(carry);
  if (!known) carried.set(carry, (known = new WeakMap()));
  let moved = known.get(faces);
  if (!moved) {
    moved = faces.map((face) => ({ ...face, landmarks: carry.points(face.landmarks) }));
    known.set(faces, moved);
  }
  return moved;
}
