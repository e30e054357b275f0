import { correctionBetween, correctLight, framePicture, shrinkPicture } from '#pellux-native';
import { scaling, translation } from '#shared/affine-map';
import { clamp } from '#shared/clamp';
import type { FaceBox } from '#shared/face-box';
import type { LightCorrection } from '#shared/light-correction';
import type { SkinAlphaGridLike } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { Rect, Size } from '#shared/rect';
import { fitFrame } from './findings/frames';
import { extendFrame, retouchPatch } from './skin-retouch-engine';

export type { SkinAlphaGridLike };

const SKIN = 0.5;
/** Less shows no change. */
const FAINT = 0.02;
/** Of the grid's cells; less is a speck. */
const LEAST_AREA = 0.0001;
/** Of the longer side of a blob. */
const MARGIN = 0.25;

/** In the grid's cells, all of them included. */
export interface SkinBlob {
  gx0: number;
  gx1: number;
  gy0: number;
  gy1: number;
  area: number;
}

/** The connected regions of skin, largest first. */
export function skinBlobs({ data, width, height }: SkinAlphaGridLike): SkinBlob[] {
  const seen = new Uint8Array(data.length);
  const blobs: SkinBlob[] = [];
  for (let first = 0; first < data.length; first++) {
    if (seen[first] || !(data[first] > SKIN)) continue;
    const blob = { gx0: width, gx1: 0, gy0: height, gy1: 0, area: 0 };
    const open = [first];
    seen[first] = 1;
    for (let cell = open.pop(); cell !== undefined; cell = open.pop()) {
      const [x, y] = [cell % width, Math.floor(cell / width)];
      blob.gx0 = Math.min(blob.gx0, x);
      blob.gx1 = Math.max(blob.gx1, x);
      blob.gy0 = Math.min(blob.gy0, y);
      blob.gy1 = Math.max(blob.gy1, y);
      blob.area++;
      const next = [x > 0 && cell - 1, x + 1 < width && cell + 1, y > 0 && cell - width, cell + width];
      for (const near of next) {
        if (near === false || near >= data.length || seen[near] || !(data[near] > SKIN)) continue;
        seen[near] = 1;
        open.push(near);
      }
    }
    if (blob.area >= LEAST_AREA * data.length && blob.area > 1) blobs.push(blob);
  }
  return blobs.sort((a, b) => b.area - a.area);
}

/** Evens the skin of one frame, each region by itself; without any, it answers the very buffer given. */
export async function applySkinRetouch(
  rgb: Float32Array,
  width: number,
  height: number,
  skin: SkinAlphaGridLike,
  strength: number,
  modelPath: string,
): Promise<Float32Array> {
  const blobs = strength > 0 ? skinBlobs(skin) : [];
  if (blobs.length === 0) return rgb;
  const frame = { rgb, width, height };
  const patches = blobs.map((blob) => patchAround(blob, skin, frame));
  const correction = await findEvenSkin(frame, skin, { patches }, modelPath);
  return correctLight(rgb, width, height, [{ correction, strength }]);
}

/** A part of a frame, in its pixels, and how much larger the model sees it. */
interface Patch extends Rect {
  scale: number;
  /** Those of one group look after the cells of their own faces alone. */
  group: number;
}

/** Without a face to go by, a region fills its patch. */
function patchAround({ gx0, gx1, gy0, gy1 }: SkinBlob, grid: Size, { width, height }: Size): Patch {
  const [across, down] = [width / grid.width, height / grid.height];
  const margin = MARGIN * Math.max((gx1 + 1 - gx0) * across, (gy1 + 1 - gy0) * down);
  const x = Math.max(0, Math.floor(gx0 * across - margin));
  const y = Math.max(0, Math.floor(gy0 * down - margin));
  const right = Math.min(width, Math.ceil((gx1 + 1) * across + margin));
  const bottom = Math.min(height, Math.ceil((gy1 + 1) * down + margin));
  const scale = Math.min(1, PATCH / Math.max(right - x, bottom - y));
  return { x, y, width: right - x, height: bottom - y, scale, group: 0 };
}

/** The side of the patches that the model sees, at which its strengths and radii are right for a face this wide. */
const PATCH = 512;
const FACE = 256;
const OVERLAP = 64;
/** A smaller face shows no more when it is enlarged further. */
const MOST_ENLARGED = 3;
/** Faces up to this much smaller share a scale. */
const ALIKE = 0.6;
/** Of the picture from which the patches are taken. */
const LONG_EDGE = 1280;

/**
 * What evening takes away from the skin of a photo at full strength. Every face comes to the model equally wide, the
 * skin round it on the same scale. It is a task of the process for models.
 */
export async function findSkinRetouch(
  photo: RgbFrame,
  skin: SkinAlphaGridLike,
  faces: readonly FaceBox[],
  modelPath: string,
): Promise<LightCorrection | null> {
  const blobs = skinBlobs(skin);
  if (blobs.length === 0) return null;
  const widths = faces.map(({ left, right }) => (right - left) * photo.width);
  const most = Math.max(photo.width, photo.height);
  const smallest = widths.length > 0 ? FACE / Math.min(...widths) : PATCH / most;
  const frame = await fitFrame(photo, Math.min(LONG_EDGE, Math.ceil(most * smallest)));
  const plan =
    faces.length > 0
      ? planByFaces(skin, faces, frame)
      : { patches: blobs.map((blob) => patchAround(blob, skin, frame)) };
  // The model leaves all that is finer as it is.
  const cells = await fitFrame(frame, Math.ceil(Math.max(frame.width, frame.height) / 2));
  return findEvenSkin(frame, skin, plan, modelPath, cells);
}

interface Plan {
  patches: readonly Patch[];
  /** To which group each cell of the grid belongs; without it, to every one. */
  groups?: Uint8Array;
}

function planByFaces(skin: SkinAlphaGridLike, faces: readonly FaceBox[], frame: Size): Plan {
  const spots = faces
    .map(({ left, top, right, bottom }) => ({
      x: ((left + right) / 2) * frame.width,
      y: ((top + bottom) / 2) * frame.height,
      width: Math.max(1, (right - left) * frame.width),
      group: 0,
    }))
    .sort((a, b) => b.width - a.width);
  const scales: number[] = [];
  let largest = Infinity;
  for (const spot of spots) {
    if (scales.length === 0 || spot.width < ALIKE * largest) {
      largest = spot.width;
      scales.push(Math.min(MOST_ENLARGED, FACE / (largest * ((1 + ALIKE) / 2))));
    }
    spot.group = scales.length - 1;
  }

  const groups = new Uint8Array(skin.data.length);
  const bounds = scales.map(() => ({ left: Infinity, top: Infinity, right: 0, bottom: 0 }));
  const [across, down] = [frame.width / skin.width, frame.height / skin.height];
  skin.data.forEach((value, cell) => {
    if (!(value > FAINT)) return;
    const [x, y] = [(cell % skin.width) * across, Math.floor(cell / skin.width) * down];
    let nearest = spots[0];
    let least = Infinity;
    for (const spot of spots) {
      const away = Math.hypot(x - spot.x, y - spot.y) / spot.width;
      if (away < least) [nearest, least] = [spot, away];
    }
    groups[cell] = nearest.group;
    if (!(value > SKIN)) return;
    const box = bounds[nearest.group];
    box.left = Math.min(box.left, x);
    box.top = Math.min(box.top, y);
    box.right = Math.max(box.right, x + across);
    box.bottom = Math.max(box.bottom, y + down);
  });

  const patches = bounds.flatMap(({ left, top, right, bottom }, group) => {
    if (right <= left) return [];
    const scale = scales[group];
    const columns = tile(left, right, PATCH / scale, OVERLAP / scale, frame.width);
    const rows = tile(top, bottom, PATCH / scale, OVERLAP / scale, frame.height);
    return rows.flatMap((row) =>
      columns.map((column) => ({
        x: column.start,
        y: row.start,
        width: column.length,
        height: row.length,
        scale,
        group,
      })),
    );
  });
  /** Only as much of it as shows skin: the model takes its time for every pixel. */
  const trimmed = (patch: Patch): Patch[] => {
    const { x, y, width, height, scale, group } = patch;
    const box = { left: Infinity, top: Infinity, right: 0, bottom: 0 };
    const lastRow = Math.min(skin.height, (y + height) / down);
    const lastColumn = Math.min(skin.width, (x + width) / across);
    for (let row = Math.floor(y / down); row < lastRow; row++) {
      for (let column = Math.floor(x / across); column < lastColumn; column++) {
        const cell = row * skin.width + column;
        if (groups[cell] !== group || !(skin.data[cell] > SKIN)) continue;
        box.left = Math.min(box.left, column * across);
        box.right = Math.max(box.right, (column + 1) * across);
        box.top = Math.min(box.top, row * down);
        box.bottom = Math.max(box.bottom, (row + 1) * down);
      }
    }
    if (box.right === 0) return [];
    const margin = OVERLAP / 2 / scale;
    const left = Math.max(x, Math.floor(box.left - margin));
    const top = Math.max(y, Math.floor(box.top - margin));
    const right = Math.min(x + width, Math.ceil(box.right + margin));
    const bottom = Math.min(y + height, Math.ceil(box.bottom + margin));
    return [{ x: left, y: top, width: right - left, height: bottom - top, scale, group }];
  };
  return { patches: patches.flatMap(trimmed), groups };
}

/** Pieces of one length that cover a stretch and overlap, within the frame. */
function tile(from: number, to: number, length: number, overlap: number, size: number) {
  const whole = Math.min(size, Math.floor(length));
  const count = Math.max(1, Math.ceil((to - from - overlap) / (length - overlap)));
  const covered = count * length - (count - 1) * overlap;
  const first = from - (covered - (to - from)) / 2;
  return Array.from({ length: count }, (_, index) => ({
    start: clamp(Math.round(first + index * (length - overlap)), 0, size - whole),
    length: whole,
  }));
}

async function findEvenSkin(
  { rgb, width, height }: RgbFrame,
  skin: SkinAlphaGridLike,
  { patches, groups }: Plan,
  modelPath: string,
  /** The same picture in the size that the correction shall have. */
  cells = { rgb, width, height },
): Promise<LightCorrection> {
  const change = new Float32Array(cells.rgb.length);
  const weights = new Float32Array(cells.width * cells.height);
  for (const patch of patches) {
    const seen = await view({ rgb, width, height }, patch);
    // The scale is that of the longer side.
    const isWide = seen.width > seen.height;
    const least = groups ? PATCH : 0;
    const whole = isWide
      ? extendFrame(seen, Math.max(least, seen.width), seen.height)
      : extendFrame(seen, seen.width, Math.max(least, seen.height));
    const even = await retouchPatch(modelPath, whole.rgb, whole.width, whole.height);
    for (let at = 0; at < even.length; at++) even[at] -= whole.rgb[at];
    addChange({ rgb: even, width: whole.width, height: whole.height }, seen, patch);
  }
  for (let cell = 0, at = 0; cell < weights.length; cell++) {
    const share = weights[cell] > 0 ? 1 / weights[cell] : 0;
    for (let channel = 0; channel < 3; channel++, at++) change[at] = cells.rgb[at] + share * change[at];
  }
  return correctionBetween(cells.rgb, change, cells.width, cells.height, skin);

  /** Most from the middle of each patch, so that none shows its borders. */
  function addChange(even: RgbFrame, seen: Size, { x, y, width: across, height: down, group }: Patch) {
    const [cellWidth, cellHeight] = [width / cells.width, height / cells.height];
    const [stepX, stepY] = [seen.width / across, seen.height / down];
    const [firstRow, firstColumn] = [Math.ceil(y / cellHeight - 0.5), Math.ceil(x / cellWidth - 0.5)];
    for (let row = firstRow; (row + 0.5) * cellHeight < y + down; row++) {
      const below = (row + 0.5) * cellHeight - y;
      const v = clamp(below * stepY - 0.5, 0, seen.height - 1);
      const top = Math.min(Math.floor(v), even.height - 2);
      const maskRow = Math.floor(((row + 0.5) * skin.height) / cells.height) * skin.width;
      for (let column = firstColumn; (column + 0.5) * cellWidth < x + across; column++) {
        const masked = maskRow + Math.floor(((column + 0.5) * skin.width) / cells.width);
        if (!(skin.data[masked] > FAINT) || (groups && groups[masked] !== group)) continue;
        const beside = (column + 0.5) * cellWidth - x;
        const u = clamp(beside * stepX - 0.5, 0, seen.width - 1);
        const left = Math.min(Math.floor(u), even.width - 2);
        const weight = 1 + Math.min(beside, across - beside, below, down - below);
        const cell = row * cells.width + column;
        weights[cell] += weight;
        for (let channel = 0; channel < 3; channel++) {
          const at = 3 * (top * even.width + left) + channel;
          const next = at + 3 * even.width;
          const upper = even.rgb[at] + (even.rgb[at + 3] - even.rgb[at]) * (u - left);
          const lower = even.rgb[next] + (even.rgb[next + 3] - even.rgb[next]) * (u - left);
          change[3 * cell + channel] += weight * (upper + (lower - upper) * (v - top));
        }
      }
    }
  }
}

async function view({ rgb, width, height }: RgbFrame, { x, y, scale, ...size }: Patch): Promise<RgbFrame> {
  const part = await framePicture(rgb, width, height, {
    frameWidth: size.width,
    frameHeight: size.height,
    toFrame: translation(-x, -y),
  });
  const seen = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
  if (scale <= 1)
    return { rgb: await shrinkPicture(part, size.width, size.height, seen.width, seen.height), ...seen };
  const placement = { frameWidth: seen.width, frameHeight: seen.height, toFrame: scaling(size, seen) };
  return { rgb: await framePicture(part, size.width, size.height, placement), ...seen };
}
