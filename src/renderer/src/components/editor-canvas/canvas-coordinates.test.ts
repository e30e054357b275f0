import { expect, test } from 'vitest';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { canvasEventToNorm, pictureRectOnFrame } from './canvas-coordinates';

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
