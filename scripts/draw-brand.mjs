// Draws the brand images of the interface from their SVG sources: node scripts/draw-brand.mjs
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

const assets = new URL('../src/renderer/src/assets/', import.meta.url);

for (const name of ['app-logo', 'login-mascot']) {
  const source = fileURLToPath(new URL(`brand/${name}.svg`, assets));
  const { size } = await sharp(source, { density: 72 })
    .resize(1024, 1024)
    .png({ compressionLevel: 9 })
    .toFile(fileURLToPath(new URL(`${name}.png`, assets)));
  console.log(`${name}.png: ${Math.round(size / 1024)} KB`);
}
