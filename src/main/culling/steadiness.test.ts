import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { analyzePhotoQuality, evaluateQualityGates } from './quality-metrics';

/** The long edges of its windows stay sharp while the camera moves along them. */
const HOUSE = `<svg width="1500" height="1000">
  <pattern id="windows" width="90" height="70" patternUnits="userSpaceOnUse">
    <path d="M0 0h90v70h-90z" fill="#b98"/><path d="M15 12h60v45h-60z" fill="#234"/>
  </pattern>
  <rect width="100%" height="100%" fill="url(#windows)"/>
</svg>`;

test('a photo that was shaken along a line is blurred, however sharp it is across it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-shaken-'));
  const isBlurry = async (width: number, height: number) => {
    const path = join(folder, `${width} ${height}.jpg`);
    const kernel = Array.from({ length: width * height }, (_, i) =>
      Number((width > 3 ? Math.floor(i / width) : i % width) === 1),
    );
    await sharp(await sharp(Buffer.from(HOUSE)).removeAlpha().png().toBuffer())
      .convolve({ width, height, kernel })
      .jpeg({ quality: 95 })
      .toFile(path);
    return evaluateQualityGates(await analyzePhotoQuality(path), 'medium').blurry;
  };
  try {
    expect(await isBlurry(33, 3)).toBe(true);
    expect(await isBlurry(3, 33)).toBe(true);
    expect(await isBlurry(3, 3)).toBe(false);
  } finally {
    await rm(folder, { recursive: true });
  }
});
