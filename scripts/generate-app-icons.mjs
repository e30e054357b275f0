/** Makes the icons of the installed application from the logo: node scripts/generate-app-icons.mjs */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import sharp from 'sharp';
import { root } from './setup.mjs';

const ICO_SIZES = [16, 24, 32, 48, 64, 128, 256];
/** Apple's names of the sizes; the later ones are for dense screens. */
const ICNS_SIZES = {
  icp4: 16,
  icp5: 32,
  ic07: 128,
  ic08: 256,
  ic09: 512,
  ic10: 1024,
  ic11: 32,
  ic12: 64,
  ic13: 256,
  ic14: 512,
};

const source = ['app-logo.png', 'login-mascot.png']
  .map((name) => join(root, 'src/renderer/src/assets', name))
  .find(existsSync);
if (!source) {
  console.error('[generate-app-icons] missing brand source PNG');
  process.exit(1);
}

try {
  const master = await sharp(source).resize(1024, 1024, { fit: 'cover' }).png().toBuffer();
  const scaled = (size) => sharp(master).resize(size, size, { kernel: 'linear' }).png().toBuffer();
  const png = await scaled(512);
  const files = {
    'build/icon.png': png,
    'build/icon.icns': await icns(scaled),
    'build/icon.ico': await ico(scaled),
    'resources/icon.png': png,
  };
  for (const folder of ['build', 'resources']) mkdirSync(join(root, folder), { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(root, name), content);
  console.log(`[generate-app-icons] source=${relative(root, source)}`);
  console.log(`[generate-app-icons] wrote ${Object.keys(files).join(', ')}`);
} catch (error) {
  console.error('[generate-app-icons] failed:', error);
  process.exit(1);
}

/** Each picture behind its name and its length, those eight bytes included. */
async function icns(scaled) {
  const entry = (name, content) => {
    const head = Buffer.alloc(8);
    head.write(name, 'latin1');
    head.writeUInt32BE(8 + content.length, 4);
    return Buffer.concat([head, content]);
  };
  const pictures = Object.entries(ICNS_SIZES).map(async ([name, size]) => entry(name, await scaled(size)));
  return entry('icns', Buffer.concat(await Promise.all(pictures)));
}

/** A directory of sixteen bytes for each picture, then the pictures. */
async function ico(scaled) {
  const pictures = await Promise.all(ICO_SIZES.map(scaled));
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  pictures.forEach((picture, index) => {
    const at = 6 + 16 * index;
    // 256 doesn't fit into a byte and is written as 0.
    head.writeUInt8(ICO_SIZES[index] % 256, at);
    head.writeUInt8(ICO_SIZES[index] % 256, at + 1);
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(picture.length, at + 8);
    head.writeUInt32LE(offset, at + 12);
    offset += picture.length;
  });
  return Buffer.concat([head, ...pictures]);
}
