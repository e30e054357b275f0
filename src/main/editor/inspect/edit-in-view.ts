import { invert, mapRect, scaling } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import {
  inspectBodySlimHaloForViewport,
  viewportHitsBodySlimSupport,
} from '#shared/inspect-body-slim-coords';
import { inspectLocalHaloForViewport, inspectLocalLayerMissesSupport } from '#shared/inspect-local-coords';
import { rectsMeet } from '#shared/inspect-mask-support';
import {
  inspectReshapeHaloForViewport,
  viewportHitsFaceReshapeSupport,
} from '#shared/inspect-reshape-coords';
import { workingLocalLayers } from '#shared/local-adjustment';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { extractBodySlimParams, hasAnyFaceReshapeWork, isBodySlimIdentity } from '#shared/process-params';
import type { Rect } from '#shared/rect';
import { stageOfParam, type StageName } from '#shared/stages';
import { bodyFields } from '../body-slim';
import { boxOf } from '../stages/warp-fields';
import type { FramedSource } from './framed-source';
import type { TileEdit } from './grade-tiles';

/** A rectangle of the frame as one of the whole photo, in whose fractions all findings and masks are told. */
function viewOfPhoto({ photo, photoToFrame }: FramedSource, rect: Rect) {
  const part = mapRect(invert(photoToFrame), rect);
  return {
    part,
    view: {
      viewport: mapRect(scaling(UNIT, photo), part),
      frameWidth: photo.width,
      frameHeight: photo.height,
    },
  };
}

/** The layers of which a view shows anything. */
function layersInView(
  { params, findings: { person = null, sky = null, skin = null } }: TileEdit,
  view: ReturnType<typeof viewOfPhoto>['view'],
) {
  const masks = { personMask: person, skyMatte: sky, skinAlpha: skin };
  return workingLocalLayers(params).filter(
    (layer) => !inspectLocalLayerMissesSupport(layer, { ...view, masks }),
  );
}

/**
 * Whether each tile of a view sees the whole of what bends it, and of round layers, without reaching far for it. Who
 * holds the whole frame had better grade that otherwise.
 */
export function tilesSeeAll(
  source: FramedSource,
  edit: TileEdit,
  viewport: PixelRect,
  tileSize?: number,
): boolean {
  const { params, findings } = edit;
  const { faces = [], pose } = findings;
  const { view } = viewOfPhoto(source, viewport);
  const tiles = { ...view, tileSize };
  const halos = [
    hasAnyFaceReshapeWork(params) &&
      !!faces &&
      viewportHitsFaceReshapeSupport({ ...view, faces }) &&
      inspectReshapeHaloForViewport({ ...tiles, faces }),
    !isBodySlimIdentity(extractBodySlimParams(params)) &&
      !!pose &&
      viewportHitsBodySlimSupport({ ...view, pose }) &&
      inspectBodySlimHaloForViewport({ ...tiles, pose }),
    inspectLocalHaloForViewport({ ...tiles, params: { localAdjustments: layersInView(edit, view) } }),
  ];
  return !halos.includes('full-frame');
}

/**
 * Without what changes nothing in a rectangle of the frame: faces and bodies far from it, and layers on other parts.
 * Such tools look far around, so that each piece would be several times as large.
 */
export function editInView(source: FramedSource, edit: TileEdit, rect: PixelRect): TileEdit {
  const { params, findings } = edit;
  const { part, view } = viewOfPhoto(source, rect);
  const { faces, pose } = findings;
  // Longer legs move whole rows of the photo, however far beside the body.
  const missesBody =
    !!pose && !bodyFields(pose, params, source.photo).some((field) => rectsMeet(part, boxOf(field)));
  const isMissed = (stage: StageName) =>
    (stage === 'reshape' && !!faces && !viewportHitsFaceReshapeSupport({ ...view, faces })) ||
    (stage === 'body' && missesBody);
  const seen = Object.entries(params).filter(([key]) => !isMissed(stageOfParam(key)));
  return { ...edit, params: { ...Object.fromEntries(seen), localAdjustments: layersInView(edit, view) } };
}
