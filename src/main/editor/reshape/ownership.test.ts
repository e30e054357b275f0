import { expect, test } from 'vitest';
import { warpFrame, type WarpField } from '#pellux-native';
import { scaling } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import { composeOwnershipNormalized } from './ownership';

const [WIDTH, HEIGHT] = [64, 16];
const [X, Y] = [30, 8];
/** A place's colour tells where it lies. */
const colourAt = (x: number) => ({ r: x / WIDTH, g: 0.5, b: 1 - x / WIDTH });
const frame = Float32Array.from({ length: 3 * WIDTH * HEIGHT }, (_, i) => {
  const { r, g, b } = colourAt(Math.floor(i / 3) % WIDTH);
  return [r, g, b][i % 3];
});

interface Layer {
  travel: number;
  support: number;
  ownership: number;
}

const fieldOf = ({ travel, support, ownership }: Layer): WarpField => ({
  photoToGrid: scaling(UNIT, UNIT),
  ...{ columns: 2, rows: 2 },
  offsets: Float32Array.from({ length: 8 }, (_, i) => (i % 2 === 0 ? travel / WIDTH : 0)),
  blend: Float32Array.from({ length: 8 }, (_, i) => (i % 2 === 0 ? support : ownership)),
});

test.each<[string, Layer[], Partial<ReturnType<typeof composeOwnershipNormalized>>]>([
  ['nobody', [], { support: 0, ownershipGap: false }],
  ['one who owns little', [{ travel: 8, support: 1, ownership: 0.05 }], { support: 1, ownershipGap: false }],
  [
    'two who overlap',
    [
      { travel: 8, support: 0.4, ownership: 0.75 },
      { travel: -4, support: 0.9, ownership: 0.25 },
    ],
    { support: 0.9, ownershipGap: false },
  ],
  ['one who owns nothing', [{ travel: 8, support: 0.5, ownership: 0 }], { support: 0.5, ownershipGap: true }],
])('a place with %s gets the colour that the engine gives it', (_, layers, told) => {
  const { r, g, b } = colourAt(X);
  const composed = composeOwnershipNormalized(
    ...([r, g, b] as const),
    layers.map(({ travel, ...layer }) => ({ ...colourAt(X + travel), ...layer })),
  );
  expect(composed).toMatchObject(told);
  const bent = warpFrame(frame, WIDTH, HEIGHT, layers.map(fieldOf), { atOnce: true });
  const shown = bent.slice(3 * (Y * WIDTH + X), 3 * (Y * WIDTH + X) + 3);
  [composed.r, composed.g, composed.b].forEach((value, c) => expect(value).toBeCloseTo(shown[c], 4));
});
