/*
 * Loads a photo as float RGB, has the model compute a sky matte, refines that to the photo's size
 * and uses it to put in the 'sunset' sky. The matte goes to alpha.png and the result to
 * composite.jpg, so that a bad edge can be followed to the matte or to the replacement.
 */
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { applySkyReplace } from '../src/main/editor/image-beautify';
import { refineSkyMatteGuided } from '../src/main/editor/sky-matte-repair';
import { skyMattingOnnxPath } from '../src/main/editor/sky-matting';
import { computeSkyMatte } from '../src/main/editor/sky-matting-engine';
import { loadFloatRgb, writeJpeg } from './picture-files';

/** Shows what the model takes for sky in a photo, and the photo with another one. */
export async function run(image?: string, outputDir = join(tmpdir(), 'pellux-sky-eval'), given = '1') {
  const strength = Number(given);
  // Number turns a word into NaN, which is refused here before any folder is made.
  if (!image || !Number.isFinite(strength))
    throw new Error('Usage: npm run sky:evaluate -- IMAGE [OUTPUT_FOLDER] [STRENGTH]');
  await mkdir(outputDir, { recursive: true });
  const { rgb, width, height } = await loadFloatRgb(image, 1440);
  const matte = await computeSkyMatte(skyMattingOnnxPath(), rgb, width, height);
  const alpha = refineSkyMatteGuided(rgb, width, height, matte.data, matte.width, matte.height);
  // From 0–1 to eight bits: 0.5 becomes 128.
  const grey = Uint8Array.from(alpha, (value) => Math.round(255 * value));
  await sharp(grey, { raw: { width, height, channels: 1 } })
    .toColourspace('b-w')
    .png()
    .toFile(join(outputDir, 'alpha.png'));
  // A mask of one zero, passed on as 1 by 1: no person is marked in the photo.
  const nobody = new Float32Array(1);
  const replaced = applySkyReplace(
    ...([rgb, width, height, nobody, 1, 1, 'sunset', strength, alpha, width, height] as const),
  );
  await writeJpeg(join(outputDir, 'composite.jpg'), { rgb: replaced, width, height }, 95);
  const [imageSize, matteSize] = [
    [width, height],
    [matte.width, matte.height],
  ];
  console.log(JSON.stringify({ source: image, imageSize, matteSize, strength, outputDir }));
}
