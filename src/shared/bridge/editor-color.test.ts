/*
 * Calls the packing function directly, without a bridge: the extra `hovered` must vanish, the text
 * '0.75' become a number and label 2 become 1.
 */
import { expect, test } from 'vitest';
import type { SamPoint } from '../local-adjustment';
import { editorColor } from './editor-color';

test('point prompts cross as plain numbers, marked inside unless the label is 0', () => {
  const points = [
    { x: 0.25, y: 0.5, label: 0, hovered: true },
    { x: '0.75', y: 1, label: 2 },
  ] as unknown as SamPoint[];
  expect(editorColor.samDecodePreview.pack(points, 1024, 'session')).toEqual([
    [
      { x: 0.25, y: 0.5, label: 0 },
      { x: 0.75, y: 1, label: 1 },
    ],
    1024,
    'session',
  ]);
});
