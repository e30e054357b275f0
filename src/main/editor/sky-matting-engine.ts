import { framePicture } from '#pellux-native';
import { scaling } from '#shared/affine-map';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { runModel } from '../ai/run-model';
import { skySessionOptions } from '../ai/sky-session-options';
import { shrinkToFit } from './drag-proxy';
import { planarFrame, planeOf } from './findings/tensors';
import { refineSkyMatteGuided } from './sky-matte-repair';

/** The model sees this width and height, whatever the frame's. */
export const SKY_MATTING_CANVAS_SIZE = 1280;

const MEAN = [0.485, 0.456, 0.406];
const DEVIATION = [0.229, 0.224, 0.225];

/** More of a frame need not be sent to it. */
export const downscaleRgbForSkyInference = (rgb: Float32Array, width: number, height: number): RgbFrame =>
  shrinkToFit(rgb, width, height, SKY_MATTING_CANVAS_SIZE);

/** Takes seconds, and may end its process by a fault: it runs in one of its own. */
export async function computeSkyMatte(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<MattePlane> {
  if (rgb.length !== 3 * width * height)
    throw new Error(`${rgb.length} values for ${width} x ${height} pixels`);
  const frame = downscaleRgbForSkyInference(rgb, width, height);
  const canvas = { width: SKY_MATTING_CANVAS_SIZE, height: SKY_MATTING_CANVAS_SIZE };
  const stretched = await framePicture(frame.rgb, frame.width, frame.height, {
    frameWidth: canvas.width,
    frameHeight: canvas.height,
    toFrame: scaling(frame, canvas),
  });
  const image = planarFrame({ rgb: stretched, ...canvas });
  const pixels = canvas.width * canvas.height;
  image.data.forEach((value, at) => {
    const channel = Math.floor(at / pixels);
    image.data[at] = (value - MEAN[channel]) / DEVIATION[channel];
  });
  const { alpha } = await runModel(onnxPath, { refine_image: image }, ['alpha'], skySessionOptions());
  const matte = planeOf(alpha);
  const data = refineSkyMatteGuided(
    frame.rgb,
    frame.width,
    frame.height,
    matte.data,
    matte.width,
    matte.height,
  );
  return { data, width: frame.width, height: frame.height };
}
