import { fixedRatioOf, type CropRect, type EditGeometry } from '#shared/editor-types';
import { cropForShape, isLargestCrop, ratioOf, WHOLE_FRAME, withoutBlackCorners } from '#shared/crop-fit';
import type { Size } from '#shared/rect';
import { counters } from './counters';
import { state } from './state';

export const previewSize = (): Size => ({ width: state.previewWidth, height: state.previewHeight });

/** A geometry that may come from another photo. One whose shape isn't known yet has it fitted when it opens. */
export const fittedToPhoto = (geometry: EditGeometry) =>
  counters.leftUnopened ? geometry : cropForShape(previewSize(), geometry);

/** For other photos: what only keeps a levelled one free of black corners is different in each. */
export function geometryForOthers(geometry: EditGeometry): EditGeometry {
  const ownCorners =
    geometry.straightenDeg && !fixedRatioOf(geometry.aspectPreset) && isLargestCrop(previewSize(), geometry);
  return { ...geometry, ...(ownCorners && { crop: null }), fromOtherPhoto: true };
}

/** How the canvas turns and crops the photo; nothing while it shows the preview as it is. */
export function displayGeometry(): EditGeometry | null {
  // What is cropped is the whole picture.
  const geometry =
    state.activeAdjustTab === 'crop'
      ? { ...state.geometry, crop: null }
      : withoutBlackCorners(previewSize(), state.geometry);
  const { rotation, straightenDeg, crop } = geometry;
  return rotation || straightenDeg || crop ? geometry : null;
}

/** What the crop tool shows, also before anything was drawn. */
export const cropBox = (): CropRect => withoutBlackCorners(previewSize(), state.geometry).crop ?? WHOLE_FRAME;

/** Width to height, which the crop's corners keep; null for none. */
export const cropRatio = (preset = state.geometry.aspectPreset) =>
  ratioOf(preset, previewSize(), state.geometry.rotation);
