import { join } from 'node:path';
import sharp from 'sharp';
import { drawPortrait } from '../tests/support/portrait';

/** A picture with the detail of a photograph, so that encoders and decoders work as hard as on one. */
export function photograph(width: number, height: number) {
  return sharp({
    create: {
      width: width / 8,
      height: height / 8,
      channels: 3,
      background: '#000',
      noise: { type: 'gaussian', mean: 128, sigma: 40 },
    },
  })
    .blur(1.5)
    .resize(width, height, { kernel: 'cubic' });
}

/** Files of 24 megapixels, each with its face at another place. */
export async function takePortraits(folder: string, count: number): Promise<string[]> {
  const paths = Array.from({ length: count }, (_, index) => join(folder, `${index}.jpg`));
  for (const [index, path] of paths.entries())
    await drawPortrait({ x: 700 + 40 * index })
      .resize(6000)
      .jpeg({ quality: 92 })
      .toFile(path);
  return paths;
}
