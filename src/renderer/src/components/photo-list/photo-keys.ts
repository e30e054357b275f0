import { useEventListener } from '@vueuse/core';
import { computed, watch } from 'vue';
import { clamp } from '#shared/clamp';
import type { LibraryPhoto, PhotoColorLabel, PhotoFlag } from '#shared/library-types';
import { isEditableTarget, usesArrows } from '../../lib/editable-target';
import { useLibraryStore } from '../../stores/library';
import type { usePhotoChoice } from './photo-choice';
import { COLOR_LABELS } from './photo-marks';

/** A second round through the photos confirms the picks of the first: only U takes a flag off. */
const FLAG_KEYS: Record<string, PhotoFlag> = { p: 'pick', x: 'reject', u: 'none' };

/** The arrows go from photo to photo; 0 to 5 rate, 6 to 9 and "-" label, P, X and U flag. */
export function usePhotoKeys(
  photos: () => readonly LibraryPhoto[],
  choice: ReturnType<typeof usePhotoChoice>,
  view: {
    /** None in a single row, where up and down lead nowhere. */
    columns?: () => number;
    /** What the keys are for; the selected one of the photos shown when absent. */
    photo?: () => LibraryPhoto | null;
    /** Marks go to all ticked photos. */
    marksTicked?: boolean;
    shown?: (index: number) => void;
    retouch?: (photo: LibraryPhoto) => void;
  } = {},
) {
  const library = useLibraryStore();
  const selectedIndex = computed(() => photos().findIndex(({ id }) => id === library.selectedPhotoId));
  let lastIndex = 0;
  watch(selectedIndex, (index) => index >= 0 && (lastIndex = index), { immediate: true });

  /** A photo that a filter takes away leaves the keyboard between its neighbours. */
  function placeAfter(step: number): number {
    if (selectedIndex.value >= 0) return selectedIndex.value + step;
    return clamp(lastIndex + step - (step > 0 ? 1 : 0), 0, photos().length - 1);
  }

  function goTo(event: KeyboardEvent, from: number, direction: number) {
    const index = choice.goTo(event, from, direction);
    if (index !== undefined) view.shown?.(index);
  }

  function stepOf(key: string): number {
    const columns = view.columns?.() ?? 0;
    return { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[key] ?? 0;
  }

  function onKeydown(event: KeyboardEvent) {
    if (event.defaultPrevented) return;
    const { key } = event;
    const photo = view.photo ? view.photo() : photos()[selectedIndex.value];
    const step = stepOf(key);
    if ((event.ctrlKey || event.metaKey) && key.toLowerCase() === 'a') {
      choice.chooseAll();
    } else if (event.ctrlKey || event.metaKey || event.altKey) return;
    else if (step !== 0) goTo(event, placeAfter(step), Math.sign(step));
    else if (key === 'Home') goTo(event, 0, 1);
    else if (key === 'End') goTo(event, photos().length - 1, -1);
    // Held a moment too long, a key must not take back what it did.
    else if (event.repeat) {
      if (!photo) return;
    } else if (key === ' ' && photo) choice.choose(photo, event, 'check');
    else if (key === 'Enter' && photo) view.retouch?.(photo);
    else if (!mark(toMark(photo), key.toLowerCase())) return;
    event.preventDefault();
  }

  // Whoever has just chosen a filter goes on rating without a click on the photos first. A control that has its own
  // use for the arrows gets no key taken away: the next star would else go to a photo that one thinks left behind.
  useEventListener(window, 'keydown', (event) => {
    const { target, key } = event;
    if (isEditableTarget(target) || usesArrows(target)) return;
    const isOnControl = target !== document.body;
    if (isOnControl && (key === 'Enter' || key === ' ')) return;
    onKeydown(event);
  });

  function toMark(photo: LibraryPhoto | null | undefined): string[] {
    const ticked = view.marksTicked ? choice.tickedAtHand() : [];
    if (ticked.length > 0) return ticked;
    return photo && !photo.missing ? [photo.id] : [];
  }

  function mark(ids: readonly string[], key: string): boolean {
    if (ids.length === 0) return false;
    if (/^[0-5]$/.test(key)) library.setMarks(ids, { rating: Number(key) });
    else if (/^[6-9-]$/.test(key)) label(ids, COLOR_LABELS['6789-'.indexOf(key)].id);
    else if (FLAG_KEYS[key]) library.setMarks(ids, { flag: FLAG_KEYS[key] });
    else return false;
    return true;
  }

  /** A label that all of them have is taken off. */
  function label(ids: readonly string[], colorLabel: PhotoColorLabel) {
    const isOn = ids.every((id) => library.markFor(id).colorLabel === colorLabel);
    library.setMarks(ids, { colorLabel: isOn ? 'none' : colorLabel });
  }

  return { selectedIndex, onKeydown };
}
