import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { extractRgbRect } from '#shared/preview-inspect-tiles';
import { decodedRgbToUint8, decodeInspectViewportFromFile } from './decode-inspect-tile';
import { decodeFullResSource } from './decode-preview';
import { applyGeometry } from './geometry';

test('a photo read in parts is the one read whole, however it is turned and cut', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-parts-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const photo = join(folder, 'a.png');
  const [width, height] = [800, 480];
  const pixels = Uint8Array.from({ length: 3 * width * height }, (_, i) => (i * 7919 + (i >> 6)) % 256);
  await sharp(pixels, { raw: { width, height, channels: 3 } })
    .png()
    .toFile(photo);
  const whole = await decodeFullResSource(photo);

  const framings: Partial<EditGeometry>[] = [
    { rotation: 90 },
    { crop: { x: 0.25, y: 0, width: 0.5, height: 1 } },
    { straightenDeg: 8 },
  ];
  for (const framing of framings) {
    const geometry = { ...defaultGeometry(), ...framing };
    const viewport = { x: 200, y: 300, width: 48, height: 40 };
    const decoded = await decodeInspectViewportFromFile({
      sourcePath: photo,
      viewport,
      geometry,
      tileSize: 128,
      halo: 8,
    });
    if (!decoded.ok) throw new Error(decoded.reason);
    const { image, maxTileBytes } = decoded;
    const framed = decodedRgbToUint8(applyGeometry(whole.rgb, width, height, geometry));
    expect([image.width, image.height]).toEqual([framed.width, framed.height]);
    const seen = ({ rgb }: typeof image) => extractRgbRect(rgb, framed.width, framed.height, viewport);
    expect(seen(image), JSON.stringify(framing)).toEqual(seen(framed));
    expect(maxTileBytes).toBeLessThan(3 * width * height);
  }
});
