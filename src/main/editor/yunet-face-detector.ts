import { existsSync } from 'node:fs';
import { clamp } from '#shared/clamp';
import type { Rotation } from '#shared/editor-types';
import { turnBoxBack, turnToUpright, type FaceBox } from '#shared/face-box';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Point } from '#shared/rect';
import { modelPath } from '../ai/model-files';
import { runModel } from '../ai/run-model';
import { fitFrame, turnFrame } from './findings/frames';

/** Of one form; the first that is there counts. */
export const YUNET_MODELS = [
  'face-detect/face_detection_yunet_2023mar.onnx',
  'face-detect/face_boxes.onnx',
] as const;

/** The model's input has this width and height, whatever the frame's. */
export const YUNET_CANVAS = 640;
/** Its steps are so small that a second thread would only double the work. */
export const YUNET_SESSION = { intraOpNumThreads: 1 };
const STRIDES = [8, 16, 32];
/** Below, flowers become faces. */
const MIN_SCORE = 0.6;
/** For a face that turns the whole photo. */
const SURE_SCORE = 0.75;
const MAX_OVERLAP = 0.3;
const TURNS = [90, 180, 270] as const;
const POINTS = ['rightEye', 'leftEye', 'noseTip', 'mouthRight', 'mouthLeft'] as const;

export const yunetPath = () => modelPath(...YUNET_MODELS);
export const isYunetBundled = () => existsSync(yunetPath());

/**
 * All faces of a frame, largest first, whichever way up it lies. Holds up the event loop: it is a task of the process
 * for models.
 */
export async function detectYunetFaceBoxes(
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<FaceBox[]> {
  const frame = await fitFrame({ rgb, width, height }, YUNET_CANVAS);
  const seen = await look(frame);
  const isSure = seen.some(({ score }) => score >= SURE_SCORE);
  const turn = isSure ? turnToUpright(seen, width / height) : await findTurn(frame);
  if (turn === 0) return seen;
  // Of a photo on its side, only one face in five is seen.
  const turned = await look(await turnFrame(frame, turn));
  const surety = (boxes: FaceBox[]) => boxes.reduce((sum, { score }) => sum + score, 0);
  return surety(turned) > surety(seen) ? turned.map((box) => turnBoxBack(box, turn)) : seen;
}

/** One look at the frame as it lies. */
export async function look(
  { rgb, width, height }: RgbFrame,
  { path = yunetPath(), minScore = MIN_SCORE } = {},
): Promise<FaceBox[]> {
  const { data, padW, padH } = packYunetInput(rgb, width, height);
  const input = { data, dims: [1, 3, padH, padW] };
  const names = STRIDES.flatMap((stride) => ['cls', 'obj', 'bbox', 'kps'].map((kind) => `${kind}_${stride}`));
  const outputs = await runModel(path, { input }, names, YUNET_SESSION);
  const boxes = decodeYunetOutputs(outputs, padW, padH, width, height, minScore);
  return nmsYunet(boxes, MAX_OVERLAP).sort((a, b) => areaOf(b) - areaOf(a));
}

/** For a frame in which nobody was surely seen: it is shown turned in the three other ways, side by side, in one look. */
async function findTurn(frame: RgbFrame): Promise<Rotation> {
  const half = YUNET_CANVAS / 2;
  const small = await fitFrame(frame, half);
  const sheet = {
    rgb: new Float32Array(3 * YUNET_CANVAS * YUNET_CANVAS),
    width: YUNET_CANVAS,
    height: YUNET_CANVAS,
  };
  for (const [index, turn] of TURNS.entries()) {
    const { rgb, width, height } = await turnFrame(small, turn);
    const corner = half * (index % 2) + YUNET_CANVAS * half * Math.floor(index / 2);
    for (let row = 0; row < height; row++) {
      sheet.rgb.set(rgb.subarray(3 * row * width, 3 * (row + 1) * width), 3 * (corner + row * YUNET_CANVAS));
    }
  }
  const sure = (await look(sheet)).filter((box) => box.score >= SURE_SCORE && turnToUpright([box], 1) === 0);
  if (sure.length === 0) return 0;
  const { left, top } = sure.reduce((best, box) => (box.score > best.score ? box : best));
  return TURNS[(left < 0.5 ? 0 : 1) + (top < 0.5 ? 0 : 2)] ?? 0;
}

/** The frame, as large as the canvas takes it, at its top left; the rest stays black. */
export function packYunetInput(rgb: Float32Array, width: number, height: number) {
  const data = new Float32Array(3 * YUNET_CANVAS * YUNET_CANVAS);
  const scale = scaleOf(width, height);
  const columns = Math.round(width * scale);
  const rows = Math.round(height * scale);
  const plane = YUNET_CANVAS * YUNET_CANVAS;
  for (let y = 0; y < rows; y++) {
    const row = Math.min(height - 1, Math.floor((y + 0.5) / scale)) * width;
    for (let x = 0; x < columns; x++) {
      const from = 3 * (row + Math.min(width - 1, Math.floor((x + 0.5) / scale)));
      const to = y * YUNET_CANVAS + x;
      data[to] = 255 * rgb[from + 2];
      data[to + plane] = 255 * rgb[from + 1];
      data[to + 2 * plane] = 255 * rgb[from];
    }
  }
  return { data, padW: YUNET_CANVAS, padH: YUNET_CANVAS };
}

const scaleOf = (width: number, height: number) => YUNET_CANVAS / Math.max(width, height);

type Outputs = Readonly<Record<string, { data: ArrayLike<number> } | undefined>>;

/** Every cell that sees a face: each face several times. */
export function decodeYunetOutputs(
  outputs: Outputs,
  padW: number,
  padH: number,
  width: number,
  height: number,
  minScore: number,
): FaceBox[] {
  const scale = Math.min(padW / width, padH / height);
  const toFrame = (x: number, y: number): Point => ({ x: x / (scale * width), y: y / (scale * height) });
  const boxes: FaceBox[] = [];
  for (const stride of STRIDES) {
    const [cls, obj, bbox, kps] = ['cls', 'obj', 'bbox', 'kps'].map(
      (kind) => outputs[`${kind}_${stride}`]?.data,
    );
    if (!cls || !obj || !bbox) continue;
    const columns = padW / stride;
    for (let cell = 0; cell < cls.length; cell++) {
      const score = Math.sqrt(clamp(cls[cell], 0, 1) * clamp(obj[cell], 0, 1));
      if (score < minScore) continue;
      const [column, row] = [cell % columns, Math.floor(cell / columns)];
      const [dx, dy, dw, dh] = [0, 1, 2, 3].map((part) => bbox[4 * cell + part]);
      const centre = toFrame((column + dx) * stride, (row + dy) * stride);
      const half = toFrame((Math.exp(dw) * stride) / 2, (Math.exp(dh) * stride) / 2);
      const points = POINTS.map((name, index) => {
        const at = 10 * cell + 2 * index;
        return [name, kps && toFrame((column + kps[at]) * stride, (row + kps[at + 1]) * stride)];
      });
      const box: FaceBox = {
        left: clamp(centre.x - half.x, 0, 1),
        top: clamp(centre.y - half.y, 0, 1),
        right: clamp(centre.x + half.x, 0, 1),
        bottom: clamp(centre.y + half.y, 0, 1),
        score,
        ...(kps && { landmarks: Object.fromEntries(points) as FaceBox['landmarks'] }),
      };
      if (areaOf(box) > 0) boxes.push(box);
    }
  }
  return boxes;
}

/** Of those that overlap, the surest; surest first. */
export function nmsYunet(boxes: readonly FaceBox[], maxOverlap: number): FaceBox[] {
  const kept: FaceBox[] = [];
  for (const box of [...boxes].sort((a, b) => b.score - a.score)) {
    if (kept.every((other) => overlapOf(box, other) <= maxOverlap)) kept.push(box);
  }
  return kept;
}

export const areaOf = ({ left, top, right, bottom }: Pick<FaceBox, 'left' | 'top' | 'right' | 'bottom'>) =>
  Math.max(0, right - left) * Math.max(0, bottom - top);

function overlapOf(a: FaceBox, b: FaceBox): number {
  const shared = areaOf({
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  });
  return shared / (areaOf(a) + areaOf(b) - shared);
}
