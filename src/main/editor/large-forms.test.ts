import { expect, test } from 'vitest';
import { applyColorGrade } from './apply-color-grade';

const [WIDTH, HEIGHT] = [1200, 64];

/** How far the tones of a row swing that repeat after so many pixels. */
async function swing(period: number, clarity: number) {
  const rgb = Float32Array.from(
    { length: 3 * WIDTH * HEIGHT },
    (_, i) => 0.5 + 0.06 * Math.sin((2 * Math.PI * (Math.floor(i / 3) % WIDTH)) / period),
  );
  const graded = (await applyColorGrade(rgb, WIDTH, HEIGHT, { clarity })).rgb;
  const row = graded.slice(3 * (HEIGHT / 2) * WIDTH).subarray(3 * 300, 3 * 900);
  return Math.max(...row) - Math.min(...row);
}

test('clarity moves the large forms, and skin keeps its texture', async () => {
  const [forms, pores] = [WIDTH / 40, WIDTH / 300];
  for (const clarity of [-1, 1]) {
    const change = async (period: number) => Math.abs((await swing(period, clarity)) / 0.12 - 1);
    expect(await change(forms)).toBeGreaterThan(0.4);
    expect(await change(pores)).toBeLessThan(0.7 * (await change(forms)));
  }
});
