import { mapRect, translation, compose } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import type { FramePlacement } from '#shared/color-grade-types';
import type { ProcessParams } from '#shared/process-params';
import type { Size } from '#shared/rect';
import type { StageEntry } from '#shared/stages';
import { STAGES } from '.';
import type { RenderContext, Stage } from './stage';

export const needsSurroundings = (stage: StageEntry & Stage, params: Partial<ProcessParams>): boolean =>
  stage.hasWork(params) && stage.looksBeside?.(params) === true;

/** How far beside the frame the edit looks for what it brings in or goes by, in its pixels. */
export const reachBeside = (params: Partial<ProcessParams>, context: RenderContext): number =>
  STAGES.filter((stage) => needsSurroundings(stage, params)).reduce(
    (sum, stage) => sum + stage.reach(params, context),
    0,
  );

/** The frame with as much of the photo around it as there is, up to the reach. */
export function withSurroundings(frame: FramePlacement, source: Size, reach: number) {
  const { frameWidth, frameHeight, toFrame } = frame;
  const photo = mapRect(toFrame, { x: 0, y: 0, width: source.width, height: source.height });
  const room = (distance: number) => clamp(Math.floor(distance + 1e-6), 0, reach);
  const around = { x: room(-photo.x), y: room(-photo.y) };
  const placement = {
    ...frame,
    frameWidth: frameWidth + around.x + room(photo.x + photo.width - frameWidth),
    frameHeight: frameHeight + around.y + room(photo.y + photo.height - frameHeight),
    toFrame: compose(toFrame, translation(around.x, around.y)),
  };
  return { placement, around };
}
