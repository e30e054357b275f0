import { expect, test } from 'vitest';
import { layOutBrandGrid } from './brand-grid';

const place = (width: number, height: number, ...faces: [cx: number, cy: number, rx: number, ry: number][]) =>
  layOutBrandGrid(
    width,
    height,
    'light',
    faces.map(([cx, cy, rx, ry]) => ({ cx, cy, rx, ry })),
  );

test('the names keep off the faces, but not off one that fills the picture', () => {
  const all = place(1200, 800)!.labels.length;
  expect(all).toBeGreaterThan(8);
  const clear = place(1200, 800, [0.5, 0.5, 0.2, 0.3])!.labels;
  expect(clear.length).toBeLessThan(all);
  const inFace = ({ x, y }: { x: number; y: number }) => Math.hypot((x - 600) / 240, (y - 400) / 240) < 1;
  expect(clear.filter(inFace)).toEqual([]);
  expect(place(1200, 800, [0.5, 0.5, 0.5, 0.5])!.labels).toHaveLength(all);
  expect(place(1200, 800, [0.5, 0.5, 0.5, 0.2])!.labels.length, 'wide but low').toBeLessThan(all);
});

test('a large layer gets a smaller drawing, a flat one none', () => {
  expect(place(3000, 2000)).toMatchObject({ width: 2048, height: 1365 });
  expect(place(300, 1)).toBeNull();
});
