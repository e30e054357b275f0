/** What a photograph looks like, in figures by which one is chosen for each kind of scene. */
import sharp from 'sharp';
import { detectYunetFaceBoxes, isYunetBundled } from '../../src/main/editor/yunet-face-detector';

/** Luma, colours and shares go from 0 to 1. */
export interface PhotoFeatures {
  lumaP01: number;
  lumaP50: number;
  lumaP99: number;
  /** Shares of the pixels that are as good as white or black. */
  clipHi: number;
  clipLo: number;
  warmth: number;
  greenish: number;
  skin: number;
  /** Of the upper part. */
  sky: number;
  topTexture: number;
  colorfulness: number;
  /** Measured, not the camera's ISO value: a denoised photo is none with noise. */
  noise: number;
  faceCount: number;
}

const MEASURED_EDGE = 512;
/**
 * The first match wins, so a profile that mentions sRGB beside another of these names goes by the
 * other.
 */
const PROFILES = ['Display P3', 'DCI-P3', 'Adobe RGB', 'ProPhoto', 'sRGB'];

/** The name stands somewhere in the profile, often as 16-bit text. */
function profileName(icc: Buffer): string {
  // Latin-1 gives one character a byte; without the zero bytes, 16-bit text such as s, 0, R, 0, G,
  // 0, B reads sRGB.
  const text = icc.toString('latin1').replaceAll('\0', '');
  return PROFILES.find((name) => text.includes(name)) ?? 'unknown';
}

/**
 * The size is that of the file, while the features come from a copy of at most 512 pixels a side,
 * so texture and noise of large photographs are measured at a like scale.
 */
export async function measurePhoto(path: string) {
  const { width, height, icc } = await sharp(path).metadata();
  const { data, info } = await sharp(path)
    .resize({ width: MEASURED_EDGE, height: MEASURED_EDGE, fit: 'inside', withoutEnlargement: true })
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const features = {
    ...measurePixels(data, info.width, info.height),
    faceCount: await countFaces(data, info.width, info.height),
  };
  return { width, height, icc: icc ? profileName(icc) : null, features };
}

async function countFaces(rgb: Uint8Array, width: number, height: number): Promise<number> {
  if (!isYunetBundled()) return 0;
  return (
    await detectYunetFaceBoxes(
      Float32Array.from(rgb, (value) => value / 255),
      width,
      height,
    )
  ).length;
}

/**
 * The first pass sums colours and stores the luma of each pixel; the second needs that array
 * filled, since it looks at neighbours on four sides.
 */
export function measurePixels(
  rgb: Uint8Array,
  width: number,
  height: number,
): Omit<PhotoFeatures, 'faceCount'> {
  const pixels = width * height;
  // The upper 40 percent: 4 rows of 10, but none of 2.
  const topRows = Math.floor(0.4 * height);
  const luma = new Float64Array(pixels);
  const histogram = new Uint32Array(256);
  const sums = { warm: 0, green: 0, skin: 0, sky: 0, rg: 0, rgSquares: 0, yb: 0, ybSquares: 0 };
  for (let pixel = 0; pixel < pixels; pixel++) {
    const [r, g, b] = [rgb[3 * pixel], rgb[3 * pixel + 1], rgb[3 * pixel + 2]];
    const y = 0.299 * r + 0.587 * g + 0.114 * b;
    luma[pixel] = y;
    histogram[Math.min(255, Math.round(y))]++;
    sums.warm += r - b;
    sums.green += g - (r + b) / 2;
    if (r > 95 && g > 40 && b > 20 && r > g && g > b && r - b > 15 && r - g < 80) sums.skin++;
    // 90, 150, 230 counts as sky: blue leads red by 140 and green by 80, and its luma is about
    // 141.
    if (pixel < topRows * width && b > r + 25 && b > g + 8 && y > 110) sums.sky++;
    const [rg, yb] = [r - g, (r + g) / 2 - b];
    sums.rg += rg;
    sums.rgSquares += rg * rg;
    sums.yb += yb;
    sums.ybSquares += yb * yb;
  }

  const detail = { top: 0, topPixels: 0, middle: 0, middlePixels: 0 };
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const at = y * width + x;
      // How far a pixel stands out from its four neighbours: 0 on an even area or a steady slope.
      // The border is skipped because it lacks a neighbour.
      const change = Math.abs(
        4 * luma[at] - luma[at - 1] - luma[at + 1] - luma[at - width] - luma[at + width],
      );
      if (y < topRows) {
        detail.top += change;
        detail.topPixels++;
      }
      // Applies to noise alone, so it comes after the texture count: near black and white,
      // clipping can hide noise.
      if (luma[at] < 40 || luma[at] > 220) continue;
      detail.middle += change;
      detail.middlePixels++;
    }
  }

  const percentile = (share: number) => {
    // Runs through the bins until enough pixels are passed. With 200 pixels, a share of 0.01 ends
    // at the first bin that brings the count to 2.
    let count = 0;
    return histogram.findIndex((here) => (count += here) >= share * pixels) / 255;
  };
  const shareOf = (from: number, to: number) =>
    histogram.subarray(from, to + 1).reduce((sum, count) => sum + count, 0) / pixels;
  const [rg, yb] = [sums.rg / pixels, sums.yb / pixels];
  // Mean of squares less square of the mean, for both colour axes. On an even picture rounding can
  // push it just below 0, and its root would be NaN.
  const spread = sums.rgSquares / pixels - rg * rg + (sums.ybSquares / pixels - yb * yb);
  // Where no pixel could be measured, a fixed figure stands in for 0 / 0: topTexture becomes 1,
  // sky and noise 0.
  return {
    lumaP01: percentile(0.01),
    lumaP50: percentile(0.5),
    lumaP99: percentile(0.99),
    clipHi: shareOf(250, 255),
    clipLo: shareOf(0, 7),
    warmth: sums.warm / pixels / 255,
    greenish: sums.green / pixels / 255,
    skin: sums.skin / pixels,
    sky: topRows > 0 ? sums.sky / (topRows * width) : 0,
    topTexture: detail.topPixels > 0 ? detail.top / detail.topPixels / 255 : 1,
    // After Hasler and Süsstrunk.
    colorfulness: (Math.sqrt(Math.max(0, spread)) + 0.3 * Math.hypot(rg, yb)) / 255,
    noise: detail.middlePixels > 0 ? detail.middle / detail.middlePixels / 255 : 0,
  };
}
