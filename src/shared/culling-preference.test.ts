import { expect, test } from 'vitest';
import { deriveCalibration, preferenceBoostMap, type PreferenceEvent } from './culling-preference';

const events = (count: number, event: Partial<PreferenceEvent>): PreferenceEvent[] =>
  Array.from({ length: count }, () => ({
    id: 'pref',
    at: 0,
    scene: 'general',
    kind: 'accept_pick',
    photoId: 'a',
    ...event,
  }));

test.each<[number, Partial<PreferenceEvent>, object]>([
  [20, { kind: 'reject_pick', snapshot: { aesthetic: 80 } }, { aesthetic: 0.75, pickRatioDelta: -0.04 }],
  [40, { kind: 'accept_pick' }, { aesthetic: 1.24, pickRatioDelta: 0.04 }],
  [250, { kind: 'accept_pick' }, { aesthetic: 1.35, pickRatioDelta: 0.08, sampleCount: 200 }],
  [1, { kind: 'restore_reject', snapshot: { eyeOpenness: 0.5 } }, { technical: 0.99, face: 0.982 }],
  [1, { kind: 'restore_reject', snapshot: { eyeOpenness: 0.3 } }, { technical: 0.99, face: 0.992 }],
  [5, { kind: 'group_prefer', snapshot: {} }, { technical: 1, aesthetic: 1, face: 1, sampleCount: 5 }],
  [
    1,
    { kind: 'group_prefer', snapshot: { aesthetic: 65, blur: 55, eyeOpenness: 0.6 } },
    { technical: 1.006, aesthetic: 1.008, face: 1.006 },
  ],
])('%i judgements %j', (count, event, expected) => {
  const calibration: object = deriveCalibration(events(count, event));
  const rounded = Object.entries(calibration).map(([name, value]) => [name, Number(value.toFixed(9))]);
  expect(Object.fromEntries(rounded)).toMatchObject(expected);
});

test('boosts are limited once, at the end', () => {
  const rejected = (count: number) => events(count, { kind: 'reject_pick' });
  expect(preferenceBoostMap([...rejected(4), ...events(2, {})])).toEqual({ a: -20 });
  expect(
    preferenceBoostMap([...events(1, { kind: 'group_prefer', otherPhotoId: 'b' }), ...events(1, {})]),
  ).toEqual({ a: 14, b: -4 });
  expect(preferenceBoostMap([...rejected(1), ...events(300, { photoId: 'c' })])).toEqual({ c: 20 });
});
