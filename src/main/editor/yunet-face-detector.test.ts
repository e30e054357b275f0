/*
 * Checks the steps around the face model without running it: packing a frame, reading boxes from
 * made-up output arrays and dropping overlaps.
 */
import { expect, test } from 'vitest';
import { decodeYunetOutputs, nmsYunet, packYunetInput } from './yunet-face-detector';

test("the frame's corner lies in the canvas's, its channels turned round", () => {
  const rgb = new Float32Array(3 * 30 * 20);
  rgb[0] = 1;
  const { data, padW, padH } = packYunetInput(rgb, 30, 20);
  expect([padW, padH, data.length]).toEqual([640, 640, 3 * 640 * 640]);
  // The planes run blue, green, red, so a red pixel shows up in the third.
  expect([0, 1, 2].map((plane) => data[plane * 640 * 640])).toEqual([0, 0, 255]);
});

test('a cell tells its box and points in fractions of the frame, not of the canvas', () => {
  const cell = 10 * 80 + 20;
  const outputs = {
    cls_8: { data: new Float32Array(80 * 80) },
    obj_8: { data: new Float32Array(80 * 80).fill(1) },
    bbox_8: { data: new Float32Array(4 * 80 * 80) },
    kps_8: { data: new Float32Array(10 * 80 * 80) },
  };
  outputs.cls_8.data[cell] = 1;
  // Row 10, column 20 at stride 8 puts the centre at (160, 80) on the canvas; the logarithms give
  // a box 32 wide and 64 high.
  outputs.bbox_8.data.set([0, 0, Math.log(4), Math.log(8)], 4 * cell);
  outputs.kps_8.data.set([-1, -2], 10 * cell);
  const [face, ...others] = decodeYunetOutputs(outputs, 640, 640, 1280, 640, 0.5);
  expect(others).toEqual([]);
  expect(face.score).toBe(1);
  // The 1280 × 640 frame fills only 640 × 320 of the canvas.
  const pixels = [face.left * 640, face.right * 640, face.top * 320, face.bottom * 320];
  expect(pixels.map(Math.round)).toEqual([144, 176, 48, 112]);
  const { x, y } = face.landmarks!.rightEye;
  expect([x * 640, y * 320]).toEqual([152, 64]);
});

test('of two boxes round one face the surer stays', () => {
  const sure = { left: 0.1, top: 0.1, right: 0.4, bottom: 0.4, score: 0.9 };
  const unsure = { left: 0.12, top: 0.12, right: 0.42, bottom: 0.42, score: 0.5 };
  const beside = { left: 0.5, top: 0.1, right: 0.8, bottom: 0.4, score: 0.6 };
  // The first two overlap by 0.0784 / 0.1016, about 0.77, well over 0.3.
  expect(nmsYunet([unsure, beside, sure], 0.3)).toEqual([sure, beside]);
});
