import { expect, test } from 'vitest';
import { haloForInspectLens, MAX_INSPECT_LENS_HALO } from '#shared/inspect-lens-coords';
import { expandRectWithHalo, extractFloatRect } from '#shared/preview-inspect-tiles';
import { applyLensDistortion } from './lens-distortion';

const frame = { width: 160, height: 120 };
const rgb = Float32Array.from({ length: 3 * 160 * 120 }, (_, i) => {
  const [x, y] = [Math.floor(i / 3) % 160, Math.floor(i / 3 / 160)];
  return 0.5 + 0.4 * Math.sin(x / 7 + (i % 3)) * Math.cos(y / 5);
});
const farthest = (a: Float32Array, b: Float32Array) =>
  a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i])), a.length === b.length ? 0 : Infinity);

test('the answer is there at once, and the given buffer where nothing bends', () => {
  expect(applyLensDistortion(rgb, 160, 120, 0).rgb).toBe(rgb);
  const whole = { frameWidth: 160, frameHeight: 120, originX: 0, originY: 0 };
  const bent = applyLensDistortion(rgb, 160, 120, 0.5);
  expect(bent).toMatchObject(frame);
  expect(farthest(bent.rgb, rgb)).toBeGreaterThan(0.1);
  expect(farthest(applyLensDistortion(rgb, 160, 120, 0.5, whole).rgb, bent.rgb)).toBe(0);
});

test.each([
  [0.35, { x: 48, y: 32, width: 36, height: 28 }],
  [-1, { x: 0, y: 0, width: 40, height: 30 }],
  [1, { x: 120, y: 90, width: 40, height: 30 }],
  [1, { x: 130, y: 50, width: 30, height: 20 }],
])('at %f, the piece %o bends as in the whole frame', (strength, rect) => {
  const halo = haloForInspectLens({ rect, frameWidth: 160, frameHeight: 120, strength });
  expect(halo).toBeGreaterThan(0);
  expect(halo).toBeLessThanOrEqual(MAX_INSPECT_LENS_HALO);
  const { x, y, width, height } = expandRectWithHalo(rect, halo, frame);
  const cut = extractFloatRect(rgb, 160, 120, { x, y, width, height });
  const placed = { frameWidth: 160, frameHeight: 120, originX: x, originY: y };
  const piece = applyLensDistortion(cut, width, height, strength, placed);
  const inner = { ...rect, x: rect.x - x, y: rect.y - y };
  const whole = applyLensDistortion(rgb, 160, 120, strength);
  expect(
    farthest(extractFloatRect(piece.rgb, width, height, inner), extractFloatRect(whole.rgb, 160, 120, rect)),
  ).toBeLessThan(1e-5);
});
