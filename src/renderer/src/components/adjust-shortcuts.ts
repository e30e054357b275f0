/*
 * Listens for keys on the window, looks up an action of the editor store for each, and runs it.
 * The lookup changes nothing itself, so a key without an action passes through untouched.
 */
import { useEventListener } from '@vueuse/core';
import { isEditableTarget } from '../lib/editable-target';
import { useEditorStore } from '../stores/editor';

/** Undo, redo, and M for the mask's tint. What the canvas has used already is no second step here. */
export function useAdjustShortcuts() {
  const editor = useEditorStore();

  useEventListener(window, 'keydown', (event) => {
    if (event.defaultPrevented || isEditableTarget(event.target)) return;
    const action = actionFor(event);
    if (!action) return;
    // Comes after the check, so that other keys keep their usual effect.
    event.preventDefault();
    action();
  });

  function actionFor(event: KeyboardEvent): (() => unknown) | undefined {
    // With Shift held the key arrives as "Z", which must still match.
    const key = event.key.toLowerCase();
    if (key === 'm') return editor.selectedLocalLayerId ? toggleMaskOverlay : undefined;
    if (!event.ctrlKey && !event.metaKey) return undefined;
    if (key === 'y' || (key === 'z' && event.shiftKey)) return editor.redo;
    return key === 'z' ? editor.undo : undefined;
  }

  function toggleMaskOverlay() {
    editor.showLocalMaskOverlay = !editor.showLocalMaskOverlay;
  }
}
