import { expect, test } from 'vitest';
import { modifiersFromPointer, planFilmstripBatchClick } from './filmstrip-batch-click';

test('a run of clicks opens, ticks and ranges from the right photo', () => {
  let anchorId: string | null = null;
  const click = (photoId: string, keys = '') => {
    const plan = planFilmstripBatchClick({
      photoId,
      shiftKey: keys.includes('shift'),
      toggleKey: keys.includes('toggle'),
      anchorId,
    });
    anchorId = plan.nextAnchorId;
    return plan.type === 'range' ? `${plan.fromId}..${plan.toId}` : `${plan.type} ${plan.id}`;
  };
  expect(click('a', 'shift')).toBe('start-range a');
  expect(click('z', 'shift')).toBe('a..z');
  expect(click('c', 'shift toggle')).toBe('a..c');
  expect(click('a', 'shift')).toBe('start-range a');
  expect(click('d', 'toggle')).toBe('toggle d');
  expect(click('f', 'shift')).toBe('d..f');
  expect(click('b')).toBe('open b');
  expect(click('e', 'shift')).toBe('b..e');
});

test('a held key counts even where the event leaves its flag out', () => {
  const holding = (held: string) => ({ getModifierState: (key: string) => key === held });
  expect([modifiersFromPointer(holding('Shift')), modifiersFromPointer(holding('Control'))]).toEqual([
    { shiftKey: true, toggleKey: false },
    { shiftKey: false, toggleKey: true },
  ]);
  expect(modifiersFromPointer({ metaKey: true })).toEqual({ shiftKey: false, toggleKey: true });
});
