import sharp from 'sharp';
import { clamp } from '#shared/clamp';
import { parseExportWatermark, watermarkRect, type ExportWatermark } from '#shared/export-watermark';
import type { FullResFrame } from '#shared/pixel-frames';

/** Lays the logo over finished frames, one after the other; it writes into their pixels. */
export type WatermarkStamp = (frame: FullResFrame) => Promise<void>;

/** A logo that can't be read is told before the first photo, and not after the last. */
export async function watermarkStampFor(given?: ExportWatermark): Promise<WatermarkStamp | undefined> {
  const watermark = parseExportWatermark(given);
  const path = watermark.enabled && watermark.imagePath?.trim();
  if (!path) return undefined;
  const open = () => sharp(path, { failOn: 'error' }).autoOrient().toColourspace('srgb');
  const logo = await open()
    .ensureAlpha()
    .toBuffer({ resolveWithObject: true })
    .then(({ info }) => info)
    .catch((error) => {
      throw new Error('水印图片无法读取，请重新选择', { cause: error });
    });
  const opacity = clamp(watermark.opacity, 0, 1);

  async function scaled(width: number, height: number) {
    const raw = { width, height, channels: 4 } as const;
    const data = await open().resize(width, height, { fit: 'fill' }).ensureAlpha().raw().toBuffer();
    // Not within the pipeline: it would come before the alpha that most logos get only there.
    for (let i = 3; i < data.length; i += 4) data[i] = Math.round(data[i] * opacity);
    return { input: data, raw };
  }
  /** Most photos of a batch have the same size. */
  let last: { key: string; logo: ReturnType<typeof scaled> } | undefined;

  return async (frame) => {
    const { x, y, width, height } = watermarkRect(frame, logo, watermark);
    const key = `${width}x${height}`;
    if (last?.key !== key) last = { key, logo: scaled(width, height) };

    const rowOf = (row: number) => 4 * ((y + row) * frame.width + x);
    const covered = Buffer.allocUnsafe(4 * width * height);
    for (let row = 0; row < height; row++) {
      covered.set(frame.pixels.subarray(rowOf(row), rowOf(row) + 4 * width), 4 * width * row);
    }
    const stamped = await sharp(covered, { raw: { width, height, channels: 4 } })
      .composite([{ ...(await last.logo), blend: 'over' }])
      .raw()
      .toBuffer();
    for (let row = 0; row < height; row++) {
      frame.pixels.set(stamped.subarray(4 * width * row, 4 * width * (row + 1)), rowOf(row));
    }
  };
}
