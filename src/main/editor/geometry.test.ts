import { expect, test } from 'vitest';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { applyGeometry, cropRgb, rotateRgb } from './geometry';

/** One letter a pixel, rows divided by blanks. */
const pixels = (letters: string) => {
  const rows = letters.split(' ');
  const codes = [...rows.join('')].flatMap((letter) => [letter.charCodeAt(0), 0.25, -0.5]);
  return [Float32Array.from(codes), rows[0].length, rows.length] as const;
};
const letters = ({ rgb, width, height }: RgbFrame) =>
  Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (_, x) => {
      const at = 3 * (y * width + x);
      expect([rgb[at + 1], rgb[at + 2]]).toEqual([0.25, -0.5]);
      return String.fromCharCode(rgb[at]);
    }).join(''),
  ).join(' ');
const geometry = (change: Partial<EditGeometry>) => ({ ...defaultGeometry(), ...change });

test('quarter turns go clockwise and lose nothing', () => {
  const picture = pixels('abc def');
  expect(letters(rotateRgb(...picture, 90))).toBe('da eb fc');
  expect(letters(rotateRgb(...picture, 180))).toBe('fed cba');
  expect(letters(rotateRgb(...picture, 270))).toBe('cf be ad');
});

test('the crop belongs to the turned frame', () => {
  const picture = pixels('abcd efgh ijkl mnop');
  const crop = { x: 0.5, y: 0.5, width: 0.5, height: 0.5 };
  expect(letters(cropRgb(...picture, crop))).toBe('kl op');
  expect(letters(applyGeometry(...picture, geometry({ rotation: 90, crop })))).toBe('gc hd');
  expect(letters(cropRgb(...picture, { x: 0.9, y: 0.9, width: 0.5, height: 0.5 }))).toBe('p');
});

test('an untouched picture is not copied', () => {
  const picture = pixels('ab cd');
  expect(applyGeometry(...picture, defaultGeometry()).rgb).toBe(picture[0]);
  const stored = { rotation: 0, crop: null, aspectPreset: 'free' } as EditGeometry;
  expect(applyGeometry(...picture, stored).rgb).toBe(picture[0]);
});

test('a large turned picture is whole at the seams of its bands', () => {
  const [width, height] = [70, 45];
  const rgb = Float32Array.from({ length: width * height * 3 }, (_, index) => index);
  const there = rotateRgb(rgb, width, height, 90);
  expect(rotateRgb(there.rgb, there.width, there.height, 270)).toEqual({ rgb, width, height });
});

test('straightening keeps a ramp straight and paints uncovered corners black', () => {
  const side = 64;
  const rgb = Float32Array.from(
    { length: side * side * 3 },
    (_, index) => (Math.floor(index / 3) % side) + 1,
  );
  const turned = applyGeometry(rgb, side, side, geometry({ straightenDeg: 8 }));
  expect([turned.width, turned.height]).toEqual([73, 73]);
  expect([...turned.rgb.slice(0, 3)]).toEqual([0, 0, 0]);
  const at = (x: number, y: number) => turned.rgb[3 * (y * 73 + x)];
  expect(at(36, 36)).toBeCloseTo(side / 2 + 0.5, 4);
  const angle = (8 * Math.PI) / 180;
  expect(at(46, 36) - at(36, 36)).toBeCloseTo(10 * Math.cos(angle), 4);
  expect(at(36, 46) - at(36, 36)).toBeCloseTo(10 * Math.sin(angle), 4);
});
