// Draws the brand images of the interface, and the macOS installer's guide, from their SVG sources: node scripts/artwork/draw-brand.mjs
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

const path = (name) => fileURLToPath(new URL(`../../${name}`, import.meta.url));
const assets = 'src/renderer/src/assets';

for (const [source, target, width, height] of [
  [`${assets}/brand/app-logo.svg`, `${assets}/app-logo.png`, 1024, 1024],
  [`${assets}/brand/login-mascot.svg`, `${assets}/login-mascot.png`, 1024, 1024],
  ['build/dmg-background.svg', 'build/dmg-background.png', 660, 420],
]) {
  const { size } = await sharp(path(source), { density: 72 })
    .resize(width, height)
    .png({ compressionLevel: 9 })
    .toFile(path(target));
  console.log(`${target}: ${Math.round(size / 1024)} KB`);
}
