import type { BodyPoseGeom } from './body-pose';
import {
  areaHaloForViewport,
  areaHaloPx,
  MAX_INSPECT_SUPPORT_HALO,
  pointsSupportRect,
  rectsMeet,
  type MaskView,
  type SupportHalo,
} from './inspect-mask-support';
import { tileFractions } from './inspect-reshape-coords';
import type { PixelRect } from './preview-inspect-tiles';

export interface PoseView extends MaskView {
  pose: BodyPoseGeom;
}

export const poseSupportPixelRect = (
  pose: BodyPoseGeom,
  frameWidth: number,
  frameHeight: number,
  pad: number,
): PixelRect => pointsSupportRect(pose.keypoints, 3, frameWidth, frameHeight, pad);

export const inspectBodySlimSupportHaloPx = (frameWidth: number, frameHeight: number, pose: BodyPoseGeom) =>
  areaHaloPx(poseSupportPixelRect(pose, frameWidth, frameHeight, 0));

export const inspectBodySlimNeedsFullFrame = (frameWidth: number, frameHeight: number, pose: BodyPoseGeom) =>
  inspectBodySlimSupportHaloPx(frameWidth, frameHeight, pose) > MAX_INSPECT_SUPPORT_HALO;

export function viewportHitsBodySlimSupport({ viewport, pose, frameWidth, frameHeight }: PoseView): boolean {
  const halo = inspectBodySlimSupportHaloPx(frameWidth, frameHeight, pose);
  return rectsMeet(viewport, poseSupportPixelRect(pose, frameWidth, frameHeight, halo));
}

export function inspectBodySlimHaloForViewport({
  pose,
  ...view
}: PoseView & { tileSize?: number }): SupportHalo {
  const { frameWidth, frameHeight } = view;
  return areaHaloForViewport(view, poseSupportPixelRect(pose, frameWidth, frameHeight, 0));
}

export function remapBodyPoseToTile(
  pose: BodyPoseGeom,
  ...tile: Parameters<typeof tileFractions>
): BodyPoseGeom {
  const to = tileFractions(...tile);
  const level = (y: number) => (y === -1 ? -1 : to.y(y));
  return {
    ...pose,
    keypoints: to.points(pose.keypoints, 3),
    shoulderY: level(pose.shoulderY),
    hipY: level(pose.hipY),
    kneeY: level(pose.kneeY),
    ankleY: level(pose.ankleY),
  };
}
