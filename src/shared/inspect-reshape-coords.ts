import type { FaceGeom } from './face-geom';
import {
  MAX_INSPECT_SUPPORT_HALO,
  pointsSupportRect,
  rectsMeet,
  supportHaloForViewport,
  type MaskView,
  type SupportHalo,
} from './inspect-mask-support';
import type { PixelRect } from './preview-inspect-tiles';

/** Of a face's width: what tools look at around it. */
const FACE_CONTEXT = 0.45;

export interface FacesView extends MaskView {
  faces: readonly FaceGeom[];
}

export const faceSupportPixelRect = (
  face: FaceGeom,
  frameWidth: number,
  frameHeight: number,
  pad: number,
): PixelRect => pointsSupportRect(face.landmarks, 2, frameWidth, frameHeight, pad);

export const inspectReshapeSupportHaloPx = (frameWidth: number, faces: readonly FaceGeom[]): number =>
  Math.ceil(FACE_CONTEXT * frameWidth * Math.max(0, ...faces.map(({ width }) => width)));

export const inspectReshapeNeedsFullFrame = (frameWidth: number, faces: readonly FaceGeom[]): boolean =>
  inspectReshapeSupportHaloPx(frameWidth, faces) > MAX_INSPECT_SUPPORT_HALO;

export function viewportHitsFaceReshapeSupport({ viewport, faces, frameWidth, frameHeight }: FacesView) {
  const halo = inspectReshapeSupportHaloPx(frameWidth, faces);
  return faces.some((face) => rectsMeet(viewport, faceSupportPixelRect(face, frameWidth, frameHeight, halo)));
}

export function inspectReshapeHaloForViewport({
  faces,
  ...view
}: FacesView & { tileSize?: number }): SupportHalo {
  const { frameWidth, frameHeight } = view;
  return supportHaloForViewport({
    ...view,
    areas: faces.map((face) => faceSupportPixelRect(face, frameWidth, frameHeight, 0)),
    halo: inspectReshapeSupportHaloPx(frameWidth, faces),
  });
}

/** From fractions of the frame to those of a tile in it. */
export function tileFractions(
  originX: number,
  originY: number,
  tileWidth: number,
  tileHeight: number,
  frameWidth: number,
  frameHeight: number,
) {
  const x = (value: number) => (value * frameWidth - originX) / tileWidth;
  const y = (value: number) => (value * frameHeight - originY) / tileHeight;
  return {
    x,
    y,
    /** Each x and y are the first of `stride` numbers; the others stay. */
    points: (points: Float32Array, stride: number) =>
      points.map((value, i) => (i % stride === 0 ? x(value) : i % stride === 1 ? y(value) : value)),
  };
}

export function remapFaceGeomToTile(face: FaceGeom, ...tile: Parameters<typeof tileFractions>): FaceGeom {
  const [, , tileWidth, , frameWidth] = tile;
  const to = tileFractions(...tile);
  return {
    ...face,
    centerX: to.x(face.centerX),
    chinY: to.y(face.chinY),
    width: (face.width * frameWidth) / tileWidth,
    landmarks: to.points(face.landmarks, 2),
  };
}
