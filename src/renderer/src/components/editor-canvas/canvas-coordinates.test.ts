import { expect, test } from 'vitest';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { bendMask } from './bent-mask';
import { canvasEventToNorm, pictureRectOnFrame, pictureToShown } from './canvas-coordinates';

const view = (geometry: Partial<EditGeometry>) => ({
  picture: { width: 1200, height: 800 },
  geometry: { ...defaultGeometry(), ...geometry },
});

test('a pointer finds the point of the picture that the frame shows there', () => {
  const box = { x: 100, y: 50, width: 400, height: 600 };
  const at = (clientX: number, clientY: number, geometry: Partial<EditGeometry>) => {
    const { x, y } = canvasEventToNorm({ clientX, clientY }, box, view(geometry))!;
    return [x, y].map((value) => Number(value.toFixed(3)));
  };
  expect(at(300, 350, { rotation: 90 })).toEqual([0.5, 0.5]);
  expect(at(100, 50, { rotation: 90 })).toEqual([0, 1]);
  expect(at(0, 0, { rotation: 90 }), 'beside the frame').toEqual([0, 1]);
  const crop = { x: 0.5, y: 0, width: 0.5, height: 1 };
  expect(at(100, 50, { crop })).toEqual([0.5, 0]);
  expect(at(300, 350, { straightenDeg: 10 }), 'the middle stays').toEqual([0.5, 0.5]);
  expect(canvasEventToNorm({ clientX: 0, clientY: 0 }, { ...box, width: 0 }, view({}))).toBeNull();

  const right = { x: 0.5, y: 0.25, width: 0.25, height: 0.5 };
  expect(pictureRectOnFrame(view({ crop }), right)).toEqual({ x: 0, y: 0.25, width: 0.5, height: 0.5 });
});

test('on a photo with its lens corrected, pointer, guides, tint and face boxes mean the same place', () => {
  const turned = { rotation: 90, crop: { x: 0.1, y: 0.2, width: 0.7, height: 0.6 } } as const;
  const bent = { ...view(turned), lens: 0.8 };
  const size = { width: 560, height: 720 };
  const corner = canvasEventToNorm({ clientX: 10, clientY: 10 }, { x: 0, y: 0, ...size }, bent)!;
  const straight = canvasEventToNorm({ clientX: 10, clientY: 10 }, { x: 0, y: 0, ...size }, view(turned))!;
  expect(Math.hypot(corner.x - straight.x, corner.y - straight.y)).toBeGreaterThan(0.02);
  const back = pictureToShown(bent, size)(corner);
  expect([back.x, back.y]).toEqual([expect.closeTo(10, 2), expect.closeTo(10, 2)]);
  const face = pictureRectOnFrame(bent, { x: corner.x - 0.05, y: corner.y - 0.05, width: 0.1, height: 0.1 });
  expect((face.x + face.width / 2) * size.width).toBeCloseTo(10, 1);

  const cells = { width: 300, height: 200 };
  const { cellAt, shownPart } = bendMask(bent, cells);
  const cell = ({ x, y }: { x: number; y: number }) => [
    Math.floor(x * cells.width),
    Math.floor(y * cells.height),
  ];
  const [x, y] = cell(straight);
  const [fromX, fromY] = cell(corner);
  const found = cellAt[y * cells.width + x];
  expect(Math.abs((found % cells.width) - fromX)).toBeLessThanOrEqual(1);
  expect(Math.abs(Math.floor(found / cells.width) - fromY)).toBeLessThanOrEqual(1);
  const part = shownPart({ x: fromX, y: fromY, width: 1, height: 1 });
  expect([x >= part.x, y >= part.y, x < part.x + part.width, y < part.y + part.height]).not.toContain(false);
});
