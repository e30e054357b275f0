import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { startApp } from '../tests/support/app';
import type { Benchmark } from './measure';
import { dragExposure, pageOf } from './page';

/** From the pointer's event to the end of the canvas paint that answers it, in the real window. */
export const liveLoop: Benchmark = {
  name: 'live-loop',
  async measure() {
    const app = await startApp({ signedIn: true });
    try {
      const photo = join(app.dataDir, 'photos', 'a.jpg');
      await mkdir(join(app.dataDir, 'photos'));
      await photograph(6000, 4000).jpeg({ quality: 92 }).toFile(photo);
      app.desktop.openFiles = () => [photo];

      const { click } = pageOf(app);
      await click('打开照片');
      await click('影调');
      const values = await dragExposure(app);
      return [{ what: 'drag: input to paint', unit: 'ms', values, goal: { at: 'p95', value: 17 } }];
    } finally {
      await app.quit();
      await rm(app.dataDir, { recursive: true, force: true });
    }
  },
};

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
