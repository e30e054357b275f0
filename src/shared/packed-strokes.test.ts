/*
 * Sends painted layers through pack, the bridge codec and read, and checks that they arrive equal,
 * that unchanged masks keep their identity and that repeats stay small. Both ends remember earlier
 * messages, so the order of the calls in a test matters.
 */
import { expect, test } from 'vitest';
import { decodeMessage, encodeMessage } from './bridge/codec';
import { joinBytes } from './join-bytes';
import { createLocalAdjustmentLayer, type BrushStroke, type LocalAdjustmentLayer } from './local-adjustment';
import { createStrokeWay } from './packed-strokes';
import { STALE_RENDER_REQUEST } from './preview-session-types';

const stroke = (...places: number[]): BrushStroke => ({
  erase: false,
  points: places.map((place) => ({ x: place, y: 1 - place })),
});
const painted = (id: string, ...strokes: BrushStroke[]): LocalAdjustmentLayer =>
  createLocalAdjustmentLayer('brush', id, { manualMask: { kind: 'brush', radius: 0.04, strokes } });

/**
 * The clone and the bytes drop object identity, so a mask that is the same record afterwards was
 * recognised by read.
 */
const across = <Value>(value: Value) =>
  decodeMessage(joinBytes(encodeMessage(structuredClone(value))).buffer) as Value;

test('painted layers arrive as they are, and what has not changed is the same record again', () => {
  const { pack, read } = createStrokeWay();
  const fine = painted('a', stroke(0.1234, 0.5), { ...stroke(0.25), erase: true, radius: 0.1 });
  // A third is off the grid: 3333 / 10000 is not 1 / 3, so this mask travels as Float64Array.
  const foreign = painted('b', stroke(1 / 3));
  const sky = createLocalAdjustmentLayer('sky', 'c');
  const first = read(across(pack({ exposure: 1, localAdjustments: [fine, foreign, sky] })));
  expect(first).toEqual({ exposure: 1, localAdjustments: [fine, foreign, sky] });

  const more = painted('b', stroke(1 / 3), stroke(0.5));
  const second = read(across(pack({ localAdjustments: [{ ...fine, opacity: 0.5 }, more] })));
  expect(second.localAdjustments[0].manualMask).toBe(first.localAdjustments[0].manualMask);
  expect(second.localAdjustments[1]).toEqual(more);
  // Taken back.
  const third = read(across(pack({ localAdjustments: [foreign] })));
  expect(third.localAdjustments[0].manualMask).toBe(first.localAdjustments[1].manualMask);
});

test('while the hand moves, painted layers are only named', () => {
  const { pack, read } = createStrokeWay();
  const layer = painted('a', stroke(...Array.from({ length: 500 }, (_, i) => i / 500)));
  // Both frames are packed before either is read: the first carries the points, the second only
  // kind and id.
  const frames = [1, 2].map((exposure) => across(pack({ exposure, localAdjustments: [layer] }, true)));
  const [first, second] = frames.map(read);
  expect(second).toEqual({ exposure: 2, localAdjustments: [layer] });
  expect(second.localAdjustments[0].manualMask).toBe(first.localAdjustments[0].manualMask);
  expect(JSON.stringify(frames[1]).length).toBeLessThan(1500);
  // Who has never heard of them renders nothing wrong; the next full frame tells all.
  expect(() => createStrokeWay().read(frames[1])).toThrow(STALE_RENDER_REQUEST);

  // Another photo has it too, and the hand goes to and fro between them.
  const pasted = structuredClone(layer);
  // The clone is packed under an id of its own. At each turn the message before held the other
  // mask, so this one goes whole in spite of the brief flag.
  for (const localAdjustments of [[pasted], [layer], [pasted]]) {
    expect(read(across(pack({ localAdjustments }, true)))).toEqual({ localAdjustments });
  }
});

test('steps that share a painted layer carry it once', () => {
  const long = painted('a', stroke(...Array.from({ length: 500 }, (_, i) => i / 500)));
  const { pack } = createStrokeWay();
  const size = (steps: number) => {
    const edit = Array.from({ length: steps }, () => pack({ localAdjustments: [long] }));
    return joinBytes(encodeMessage(structuredClone(edit))).byteLength;
  };
  // The 1000 coordinates take at least 2000 bytes, so carrying them again in each further step
  // would break this limit.
  expect(size(30) - size(1)).toBeLessThan(29 * 1500);
});
