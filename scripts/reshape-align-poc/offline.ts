import { existsSync } from 'node:fs';
import sharp from 'sharp';
import { clamp } from '#shared/clamp';
import { FACE_OVAL } from '#shared/face-geom';
import type { Point, Size } from '#shared/rect';
import { openCv } from '../open-cv';
import { photoPath } from '../reshape-workspace';
import { LONG_EDGE } from './probe';

// Pictures and warps outside of the product's own way of sampling.

/** 8-bit RGB. */
export interface Picture extends Size {
  data: Uint8Array;
}

/** Upright, and no larger than the other probes see it. */
export async function openPicture(asset: string, missing: string): Promise<Picture> {
  if (!existsSync(photoPath(asset))) throw new Error(missing);
  const { data, info } = await sharp(photoPath(asset))
    .rotate()
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const picture = { data, width: info.width, height: info.height };
  const scale = LONG_EDGE / Math.max(info.width, info.height);
  if (scale >= 1) return picture;
  return shrunkTo(picture, {
    width: Math.trunc(info.width * scale),
    height: Math.trunc(info.height * scale),
  });
}

export async function shrunkTo(picture: Picture, { width, height }: Size): Promise<Picture> {
  if (picture.width === width && picture.height === height) return picture;
  const { cv } = await openCv();
  const from = cv.matFromArray(picture.height, picture.width, cv.CV_8UC3, picture.data);
  const to = new cv.Mat();
  cv.resize(from, to, new cv.Size(width, height), 0, 0, cv.INTER_AREA);
  const data = to.data.slice();
  for (const mat of [from, to]) mat.delete();
  return { data, width, height };
}

export const writePicture = ({ data, width, height }: Picture, path: string, quality: number) =>
  sharp(data, { raw: { width, height, channels: 3 } })
    .jpeg({ quality })
    .toFile(path);

/** For each pixel, a place or a way: x and y apart. */
export type Plane = Record<'x' | 'y', Float32Array>;

export type Sampling = 'cubic, mirrored about the last pixel' | 'linear, mirrored behind it';

/** Each pixel of the answer shows the given place. */
export async function remapped(picture: Picture, { x, y }: Plane, sampling: Sampling): Promise<Picture> {
  const { cv } = await openCv();
  const { width, height } = picture;
  const from = cv.matFromArray(height, width, cv.CV_8UC3, picture.data);
  const [mapX, mapY] = [x, y].map((values) => cv.matFromArray(height, width, cv.CV_32FC1, values));
  const to = new cv.Mat();
  const isCubic = sampling.startsWith('cubic');
  cv.remap(
    from,
    to,
    mapX,
    mapY,
    isCubic ? cv.INTER_CUBIC : cv.INTER_LINEAR,
    isCubic ? cv.BORDER_REFLECT_101 : cv.BORDER_REFLECT,
  );
  const data = to.data.slice();
  for (const mat of [from, mapX, mapY, to]) mat.delete();
  return { data, width, height };
}

/** Makes few samples the values of all pixels. */
export async function spread(samples: Float32Array, columns: number, { width, height }: Size) {
  const { cv } = await openCv();
  const mat = cv.matFromArray(samples.length / columns, columns, cv.CV_32FC1, samples);
  cv.resize(mat, mat, new cv.Size(width, height), 0, 0, cv.INTER_CUBIC);
  cv.GaussianBlur(mat, mat, new cv.Size(7, 7), 0);
  const values = mat.data32F.slice();
  mat.delete();
  return values;
}

/** Where the handles are, and where they go. */
export async function withArrows(picture: Picture, arrows: readonly (readonly [from: Point, to: Point])[]) {
  const { cv } = await openCv();
  const { width, height } = picture;
  const mat = cv.matFromArray(height, width, cv.CV_8UC3, picture.data);
  const at = ({ x, y }: Point) => new cv.Point(Math.round(x), Math.round(y));
  for (const [from, to] of arrows) {
    cv.circle(mat, at(from), 2, new cv.Scalar(0, 255, 0), -1);
    cv.arrowedLine(mat, at(from), at(to), new cv.Scalar(255, 0, 0), 1, cv.LINE_8, 0, 0.3);
  }
  const data = mat.data.slice();
  mat.delete();
  return { data, width, height };
}

/** How much the face and its nearest surroundings have changed; 1 is from black to white. */
export function faceRoiMeanAbs(before: Picture, after: Picture, landmarks: readonly Point[]): number {
  const { width, height } = before;
  const span = (values: number[], size: number) => [
    Math.trunc(Math.max(0, Math.min(...values) - 8)),
    Math.trunc(Math.min(size - 1, Math.max(...values) + 8)),
  ];
  const contour = FACE_OVAL.map((i) => landmarks[i]);
  const [left, right] = span(
    contour.map(({ x }) => x),
    width,
  );
  const [top, bottom] = span(
    contour.map(({ y }) => y),
    height,
  );
  let [sum, count] = [0, 0];
  for (let y = top; y < bottom; y++) {
    for (let i = 3 * (y * width + left); i < 3 * (y * width + right); i++, count++)
      sum += Math.abs(before.data[i] - after.data[i]);
  }
  return count > 0 ? sum / count / 255 : 0;
}

export const pixelAt = ({ width, height }: Size, { x, y }: Point): number =>
  clamp(Math.round(y), 0, height - 1) * width + clamp(Math.round(x), 0, width - 1);
