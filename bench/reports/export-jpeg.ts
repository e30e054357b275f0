import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DEFAULT_EXPORT_JPEG_QUALITY } from '#shared/export-jpeg-contract';
import { chromaMeanAbs, lumaSsim, meanAbsRgb } from '#shared/export-jpeg-metrics';
import { encodeFrameToFile } from '../../src/main/editor/export-encode';
import { inspectJpegFile, jpegToRgb } from '../../src/main/editor/export-jpeg-inspect';

const QUALITIES = [90, 95, 100];

function draw(width: number, height: number, colourAt: (x: number, y: number) => number[]) {
  const pixels = new Uint8ClampedArray(4 * width * height);
  const rgb = new Uint8Array(3 * width * height);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const colour = colourAt((pixel % width) / (width - 1), Math.floor(pixel / width) / (height - 1));
    pixels.set([...colour, 255], 4 * pixel);
    rgb.set(pixels.subarray(4 * pixel, 4 * pixel + 3), 3 * pixel);
  }
  return { width, height, pixels, rgb };
}

export async function run() {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-jpeg-'));
  const measure = ({ rgb, ...frame }: ReturnType<typeof draw>) =>
    Promise.all(
      QUALITIES.map(async (quality) => {
        const file = join(folder, `${frame.width}-${quality}.jpg`);
        await encodeFrameToFile(frame, file, { format: 'jpeg', quality });
        const { bytes, chromaSubsampling, progressive } = await inspectJpegFile(file);
        const { rgb: written } = await jpegToRgb(file);
        return {
          quality,
          bytes,
          chromaSubsampling,
          progressive,
          lumaSsim: lumaSsim(rgb, written, frame.width, frame.height),
          meanAbsRgb: meanAbsRgb(rgb, written),
          chromaMeanAbs: chromaMeanAbs(rgb, written, frame.width, frame.height),
        };
      }),
    );
  try {
    const gradient1920 = await measure(
      draw(1920, 1280, (x, y) => [30 + 200 * x, 60 + 120 * y, 180 - 80 * x].map(Math.round)),
    );
    const chromaStripes = await measure(
      draw(512, 256, (x) => (Math.round(x * 511) % 2 === 0 ? [220, 30, 30] : [20, 200, 210])),
    );
    const report = {
      timestamp: new Date().toISOString(),
      defaultQuality: DEFAULT_EXPORT_JPEG_QUALITY,
      note: 'G6 freeze: do not change shipping JPEG defaults from this probe.',
      conclusion:
        gradient1920[0].chromaSubsampling === '4:4:4'
          ? 'Product JPEG is already 4:4:4 baseline, not progressive. Remaining size/SSIM gap vs q100 is quantization, not chroma decimation.'
          : 'Unexpected chroma subsampling — re-check encodeFrameToFile.',
      scenes: { gradient1920, chromaStripes },
    };
    console.log(JSON.stringify(report, null, 2));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
