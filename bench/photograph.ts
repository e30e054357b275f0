import sharp from 'sharp';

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
