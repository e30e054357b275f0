import { expect, test } from 'vitest';
import { seeThrough } from '#pellux-native';

const [WIDTH, HEIGHT, HORIZON] = [640, 400, 200];
/** To the left of it are leaves, to the right rocks with snow. */
const MIDDLE = 320;
/** Somebody in white, among the leaves. */
const isPerson = (x: number, y: number) => x >= 200 && x < 230 && y >= 220 && y < 250;

/** Gaps and patches of snow alike are small, and as bright as the sky; their first and last pixels are half something else. */
function brightness(x: number, y: number): number {
  if (y < HORIZON || isPerson(x, y)) return 1;
  const [across, down] = [x % 16, y % 16];
  if (down < 4 || down > 9 || across < 4 || across > 9) return 0;
  return across === 4 || across === 9 ? 0.5 : 1;
}

test('sky shows between leaves, and neither in snow nor in people of its colour', async () => {
  const plane = (of: (x: number, y: number) => number) => ({
    data: Float32Array.from({ length: WIDTH * HEIGHT }, (_, at) => of(at % WIDTH, Math.floor(at / WIDTH))),
    width: WIDTH,
    height: HEIGHT,
  });
  const light = plane(brightness).data;
  const rgb = new Float32Array(3 * light.length);
  for (let at = 0; at < light.length; at++) {
    const grain = ((at * 7919) % 101) / 2000;
    [0.75, 0.8, 0.9].forEach((sky, c) => (rgb[3 * at + c] = 0.15 + (sky - 0.15) * light[at] + grain));
  }
  const { data } = await seeThrough(rgb, WIDTH, HEIGHT, plane((_, y) => Number(y < HORIZON)), {
    loose: plane((x) => Number(x < MIDDLE)),
    solid: plane((x, y) => Number(isPerson(x, y))),
  }); // prettier-ignore

  const shareAt = (x: number, y: number) => data[y * WIDTH + x];
  expect([shareAt(100, 50), shareAt(600, 50)], 'open sky').toEqual([1, 1]);
  expect(shareAt(16 * 5 + 6, 16 * 14 + 6), 'a gap').toBeGreaterThan(0.95);
  expect(shareAt(16 * 5 + 6, 16 * 15 + 6), 'a gap further in').toBeGreaterThan(0.95);
  expect(shareAt(16 * 5 + 1, 16 * 14 + 6), 'a leaf').toBeLessThan(0.05);
  expect(Math.abs(shareAt(16 * 5 + 4, 16 * 14 + 6) - 0.55), 'some of both').toBeLessThan(0.15);
  expect(shareAt(215, 235), 'a white shirt').toBe(0);
  expect(shareAt(16 * 34 + 6, 16 * 14 + 6), 'snow').toBe(0);
});
