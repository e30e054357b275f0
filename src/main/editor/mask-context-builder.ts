import type { FaceGeom } from '#shared/face-geom';
import type { Findings } from '#shared/findings';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import { resampleMask } from './local-mask';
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

const outlined = new WeakMap<object, { by: MattePlane; plane: MattePlane }>();

/** For a changed background: masks of people that are softer than their outline would leave a glow on it. */
export function withinOutline(findings: Findings): Findings {
  const { cutOut, skin } = findings;
  if (!cutOut) return findings;
  if (!skin) return { ...findings, person: cutOut };
  let within = outlined.get(skin);
  if (within?.by !== cutOut) {
    const { width, height } = cutOut;
    const data = resampleMask(skin.data, skin.width, skin.height, width, height);
    for (let at = 0; at < data.length; at++) data[at] = Math.min(data[at], cutOut.data[at]);
    outlined.set(skin, (within = { by: cutOut, plane: { data, width, height } }));
  }
  return { ...findings, person: cutOut, skin: within.plane };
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
