import sharp from 'sharp';
import { turnToUpright, type FaceBox } from '#shared/face-box';
import type { Point } from '#shared/rect';
import type { Samples } from '../editor/decode/photo-codec';
import type { AnalysisPhoto } from './analysis-photo';

/** So many faces lie side by side, in two rows, on one picture for the page. */
const SHEET_FACES = 4;
const SHEET_CELL = 256;
/** Of a face's box: the landmarker looks for a whole head. */
const CROP = 1.6;

/** The faces as JPEGs, upright and large: in the whole photo, the landmarker overlooks every fifth one. */
export async function drawFaceSheets(
  { samples, width, height }: AnalysisPhoto,
  faces: readonly { box: FaceBox }[],
): Promise<Buffer[]> {
  const photo = sharp(bytesOf(samples), {
    raw: { width, height, channels: 3 },
  });
  const turn = turnToUpright(
    faces.map(({ box }) => box),
    width / height,
  );
  const crops = faces.map(async ({ box }) => {
    const [cx, cy] = [((box.left + box.right) / 2) * width, ((box.top + box.bottom) / 2) * height];
    const half = (CROP / 2) * Math.max((box.right - box.left) * width, (box.bottom - box.top) * height);
    const left = Math.max(0, Math.floor(cx - half));
    const top = Math.max(0, Math.floor(cy - half));
    const size = {
      width: Math.min(width, Math.ceil(cx + half)) - left,
      height: Math.min(height, Math.ceil(cy + half)) - top,
    };
    const cell = await photo
      .clone()
      .extract({ left, top, ...size })
      .resize(SHEET_CELL, SHEET_CELL, { fit: 'contain' })
      .raw()
      .toBuffer();
    const raw = { width: SHEET_CELL, height: SHEET_CELL, channels: 3 as const };
    // In one go with the crop, the codec library would turn the photo first.
    return { input: turn === 0 ? cell : await sharp(cell, { raw }).rotate(turn).raw().toBuffer(), raw };
  });
  const cells = await Promise.all(crops);
  const sheets = [];
  for (let first = 0; first < cells.length; first += SHEET_FACES) {
    const placed = cells.slice(first, first + SHEET_FACES).map((cell, index) => ({
      ...cell,
      left: SHEET_CELL * (index % 2),
      top: SHEET_CELL * Math.floor(index / 2),
    }));
    const sheet = sharp({
      create: { width: 2 * SHEET_CELL, height: 2 * SHEET_CELL, channels: 3, background: '#000' },
    });
    sheets.push(sheet.composite(placed).jpeg({ quality: 90 }).toBuffer());
  }
  return Promise.all(sheets);
}

export function bytesOf(samples: Samples['samples']): Uint8Array {
  if (samples instanceof Uint8Array) return samples;
  const bytes = new Uint8Array(samples.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = samples[at] / 257;
  return bytes;
}

/** Which of the faces was seen at that place of a sheet. */
export const faceOnSheet = (sheet: number, { x, y }: Point = { x: 0, y: 0 }): number =>
  SHEET_FACES * sheet + (y < 0.5 ? 0 : 2) + (x < 0.5 ? 0 : 1);
