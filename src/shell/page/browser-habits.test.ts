/*
 * Checks press by press, with `mac` false, which keys count as the browser's; in "Ctrl Shift C"
 * the last word is the key and those before it are held down.
 */
import { expect, test } from 'vitest';
import { isBrowserKey } from './browser-habits';

test.each([
  // In text fields, and of the window.
  ['Ctrl c', false],
  ['Ctrl ArrowLeft', false],
  ['Ctrl Shift Z', false],
  ['Ctrl Shift ArrowRight', false],
  ['Shift a', false],
  ['Alt F4', false],
  ['F11', false],
  ['Ctrl Control', false],
  ['Escape', false],
  ['Ctrl AltGraph @', false],
  // Of the browser.
  ['Ctrl s', true],
  ['Ctrl +', true],
  ['Ctrl Tab', true],
  ['Ctrl Shift C', true],
  ['Ctrl Shift Delete', true],
  ['Alt ArrowLeft', true],
  ['Shift Escape', true],
  ['F5', true],
])('%s belongs to the browser: %s', (keys, expected) => {
  const modifiers = keys.split(' ');
  const event = {
    key: modifiers.pop(),
    ctrlKey: modifiers.includes('Ctrl'),
    shiftKey: modifiers.includes('Shift'),
    altKey: modifiers.includes('Alt'),
    // AltGraph is known only through this call, and must win over Ctrl for "Ctrl AltGraph @" to
    // give false.
    getModifierState: (name: string) => modifiers.includes(name),
  } as KeyboardEvent;
  expect(isBrowserKey(event, false)).toBe(expected);
});
