import { framePicture } from '#pellux-native';
import { scaling } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import type { FaceBox } from '#shared/face-box';
import { modelPath } from '../ai/model-files';
import { runModel, type ModelTensor } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planarFrame } from './findings/tensors';
import { areaOf, nmsYunet } from './yunet-face-detector';

/** The model's input has this width and height, whatever the frame's. */
const SIDE = 640;
const STRIDES = [8, 16, 32];
/** Boxes that each cell of the grid may tell. */
const ANCHORS = 2;
const MIN_SCORE = 0.5;
const MAX_OVERLAP = 0.4;

export const scrfdPath = () => modelPath('face-detect/scrfd_500m.onnx');

/** All faces of a frame, largest first. Holds up the event loop: it is a task of the process for models. */
export async function detectScrfdFaceBoxes(
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<FaceBox[]> {
  const frame = await fitFrame({ rgb, width, height }, SIDE);
  const data = packScrfdInput(frame.rgb, frame.width, frame.height, SIDE, SIDE);
  const outputs = await runModel(scrfdPath(), { 'input.1': { data, dims: [1, 3, SIDE, SIDE] } });
  const boxes = decodeScrfdOutputs(outputs, SIDE, SIDE, MIN_SCORE);
  return nmsYunet(boxes, MAX_OVERLAP).sort((a, b) => areaOf(b) - areaOf(a));
}

/** The frame stretched to the input's size, from about -1 to 1. */
export function packScrfdInput(
  rgb: Float32Array,
  width: number,
  height: number,
  outWidth: number,
  outHeight: number,
): Float32Array {
  const size = { width: outWidth, height: outHeight };
  const toFrame = scaling({ width, height }, size);
  const placement = { frameWidth: outWidth, frameHeight: outHeight, toFrame };
  const stretched = framePicture(rgb, width, height, placement, { atOnce: true });
  return planarFrame({ rgb: stretched, ...size }).data.map((value) => (value * 255 - 127.5) / 128);
}

/** By any names: the published files differ in them, but not in the shapes. */
type Outputs = Readonly<Record<string, ModelTensor>>;

const findOutput = (outputs: Outputs, anchors: number, values: number) =>
  Object.values(outputs).find(({ data, dims }) => dims.at(-1) === values && data.length === anchors * values)
    ?.data;

/** Each anchor tells how far the box's four sides are from its cell's corner, in lengths of the cell. */
export function decodeScrfdOutputs(
  outputs: Outputs,
  width: number,
  height: number,
  minScore: number,
): FaceBox[] {
  const boxes: FaceBox[] = [];
  for (const stride of STRIDES) {
    const columns = width / stride;
    const anchors = ANCHORS * columns * (height / stride);
    const [scores, sides] = [findOutput(outputs, anchors, 1), findOutput(outputs, anchors, 4)];
    if (!scores || !sides) continue;
    for (let anchor = 0; anchor < scores.length; anchor++) {
      if (scores[anchor] < minScore) continue;
      const cell = Math.floor(anchor / ANCHORS);
      const [x, y] = [cell % columns, Math.floor(cell / columns)];
      const [left, top, right, bottom] = [0, 1, 2, 3].map((side) => sides[4 * anchor + side]);
      const box = {
        left: clamp(((x - left) * stride) / width, 0, 1),
        top: clamp(((y - top) * stride) / height, 0, 1),
        right: clamp(((x + right) * stride) / width, 0, 1),
        bottom: clamp(((y + bottom) * stride) / height, 0, 1),
        score: scores[anchor],
      };
      if (areaOf(box) > 0) boxes.push(box);
    }
  }
  return boxes;
}
