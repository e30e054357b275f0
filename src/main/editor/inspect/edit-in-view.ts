import { invert, mapRect, scaling } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import { inspectLocalLayerMissesSupport } from '#shared/inspect-local-coords';
import { rectsMeet } from '#shared/inspect-mask-support';
import { viewportHitsFaceReshapeSupport } from '#shared/inspect-reshape-coords';
import { workingLocalLayers } from '#shared/local-adjustment';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { stageOfParam, type StageName } from '#shared/stages';
import { bodyFields } from '../body-slim';
import { boxOf } from '../stages/warp-fields';
import type { FramedSource } from './framed-source';
import type { TileEdit } from './grade-tiles';

/**
 * Without what changes nothing in a rectangle of the frame: faces and bodies far from it, and layers on other parts.
 * Such tools look far around, so that each piece would be several times as large.
 */
export function editInView(source: FramedSource, edit: TileEdit, rect: PixelRect): TileEdit {
  const { params, findings } = edit;
  const { photo, photoToFrame } = source;
  const part = mapRect(invert(photoToFrame), rect);
  const view = {
    viewport: mapRect(scaling(UNIT, photo), part),
    frameWidth: photo.width,
    frameHeight: photo.height,
  };
  const { faces, pose, person = null, sky = null, skin = null } = findings;
  // Longer legs move whole rows of the photo, however far beside the body.
  const missesBody =
    !!pose && !bodyFields(pose, params, photo).some((field) => rectsMeet(part, boxOf(field)));
  const isMissed = (stage: StageName) =>
    (stage === 'reshape' && !!faces && !viewportHitsFaceReshapeSupport({ ...view, faces })) ||
    (stage === 'body' && missesBody);
  const masks = { personMask: person, skyMatte: sky, skinAlpha: skin };
  const layers = workingLocalLayers(params).filter(
    (layer) => !inspectLocalLayerMissesSupport(layer, { ...view, masks }),
  );
  const seen = Object.entries(params).filter(([key]) => !isMissed(stageOfParam(key)));
  return { ...edit, params: { ...Object.fromEntries(seen), localAdjustments: layers } };
}
