/*
 * Brings frames to the size, turn or crop that a finder needs, and lays a plane found in a turned
 * frame back over the unturned one. Turning and cropping share one way through the placement of an
 * edit's geometry, with all else left at its defaults.
 */
import { framePicture, shrinkPicture } from '#pellux-native';
import { defaultGeometry, type CropRect, type EditGeometry, type Rotation } from '#shared/editor-types';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Samples } from '../decode/photo-codec';
import { computeDragProxySize } from '../drag-proxy';
import { placementOf } from '../geometry';

/** Within a long edge; floats that fit are answered as they are. */
export async function fitFrame(picture: Samples | RgbFrame, longEdge: number): Promise<RgbFrame> {
  const { width, height } = picture;
  const samples = 'rgb' in picture ? picture.rgb : picture.samples;
  const size = computeDragProxySize(width, height, longEdge);
  // This hands out the picture's own array, so nobody may write into the result. Samples that fit
  // but aren't floats still go through shrinkPicture.
  if (size.scale === 1 && samples instanceof Float32Array) return { rgb: samples, width, height };
  const rgb = await shrinkPicture(samples, width, height, size.width, size.height);
  return { rgb, width: size.width, height: size.height };
}

export const turnFrame = async (frame: RgbFrame, rotation: Rotation) =>
  rotation === 0 ? frame : frameAnew(frame, { rotation });

export const cropFrame = (frame: RgbFrame, crop: CropRect) => frameAnew(frame, { crop });

async function frameAnew(frame: RgbFrame, geometry: Partial<EditGeometry>): Promise<RgbFrame> {
  // The new size comes from the placement, as a quarter turn or a crop changes it.
  const placement = placementOf(frame, { ...defaultGeometry(), ...geometry });
  const rgb = await framePicture(frame.rgb, frame.width, frame.height, placement);
  return { rgb, width: placement.frameWidth, height: placement.frameHeight };
}

/** What was found in a frame that was turned for it, as it lies in the frame itself. */
export function turnPlaneBack({ data, width, height }: MattePlane, turn: Rotation): MattePlane {
  if (turn === 0) return { data, width, height };
  const onSide = turn !== 180;
  const back = { data: new Float32Array(data.length), width, height };
  if (onSide) [back.width, back.height] = [height, width];
  for (let y = 0, at = 0; y < back.height; y++) {
    for (let x = 0; x < back.width; x++, at++) {
      // Each cell asks where it lay in the turned plane. With one 3 wide and 2 high after a turn
      // of 90, the first cell back reads column 2, row 0: the upper left corner had gone to the
      // upper right.
      const [column, row] =
        turn === 180
          ? [width - 1 - x, height - 1 - y]
          : turn === 90
            ? [width - 1 - y, x]
            : [y, height - 1 - x];
      back.data[at] = data[row * width + column];
    }
  }
  return back;
}
