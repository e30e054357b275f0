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

/** Clear sky over dark ground, on 24 megapixels. */
export async function takeLandscape(folder: string): Promise<string[]> {
  const path = join(folder, 'a.jpg');
  const [width, height] = [6000, 4000];
  const sky = `<svg width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#3f78c4"/><stop offset="1" stop-color="#cfe0ee"/></linearGradient>
    <path d="M0 0H${width}V${0.55 * height}L${0.6 * width} ${0.48 * height}L0 ${0.58 * height}Z" fill="url(#sky)"/>
  </svg>`;
  const ground = photograph(width, height).tint('#4a5a2c').modulate({ brightness: 0.5 });
  await sharp(await ground.png({ compressionLevel: 1 }).toBuffer())
    .composite([{ input: Buffer.from(sky) }])
    .jpeg({ quality: 92 })
    .toFile(path);
  return [path];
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
