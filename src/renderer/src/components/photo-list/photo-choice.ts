import { modifiersFromPointer, planFilmstripBatchClick } from '#shared/filmstrip-batch-click';
import type { LibraryPhoto } from '#shared/library-types';
import { useLibraryStore } from '../../stores/library';

type Source = 'cell' | 'check';

const sourceOf = (event: Event): Source =>
  (event.target as Element).closest('.cell-check') ? 'check' : 'cell';

/**
 * How pointer and keyboard choose photos from a list whose cells tell their `data-index`, and whose check
 * boxes are `.cell-check`. Each list has an anchor of its own, from which Shift ranges.
 */
export function usePhotoChoice(photos: () => readonly LibraryPhoto[]) {
  const library = useLibraryStore();
  let lastBatchAnchorId: string | null = null;
  /** The selected photo while the last choice was a tick: the hand is still with the ticked ones. */
  let tickedFromId: string | null | undefined;
  /** The ticks that the keys, or another view, have only led past: one of them is on its own until it is clicked. */
  let passedTicks: readonly string[] | null = library.batchSelectedIds;
  /** What a press has done already, its click must not do again. */
  let swallowClick = false;

  function photoUnder(event: Event): LibraryPhoto | undefined {
    const cell = (event.target as Element).closest<HTMLElement>('[data-index]');
    return cell ? photos()[Number(cell.dataset.index)] : undefined;
  }

  function choose({ id, missing }: LibraryPhoto, event: MouseEvent | KeyboardEvent, source: Source) {
    if (missing) return;
    const { shiftKey, toggleKey } = modifiersFromPointer(event);
    const plan = planFilmstripBatchClick({
      photoId: id,
      shiftKey,
      toggleKey: toggleKey || source === 'check',
      anchorId: lastBatchAnchorId,
    });
    lastBatchAnchorId = plan.nextAnchorId;
    if (plan.type === 'range') {
      const shownIds = photos().map((photo) => photo.id);
      library.selectBatchRange(shownIds, plan.fromId, plan.toId);
    } else if (
      plan.type === 'toggle' ||
      (plan.type === 'start-range' && !library.batchSelectedIds.includes(id))
    ) {
      library.toggleBatchSelected(id);
    }
    if (plan.type !== 'toggle' || source === 'cell') library.selectPhoto(id);
    tickedFromId = plan.type === 'open' ? undefined : library.selectedPhotoId;
    passedTicks = null;
  }

  return {
    photoUnder,
    choose,
    chooseAll() {
      library.setBatchSelectedIds(photos().map(({ id }) => id));
      tickedFromId = library.selectedPhotoId;
    },
    /**
     * The ticked photos, unless the hand has gone on to another one: ticks stay for an export, and may be far out
     * of sight by then. What a filter hides is not among them.
     */
    tickedAtHand(): string[] {
      if (library.batchSelectedIds === passedTicks) return [];
      const selectedId = library.selectedPhotoId;
      const ticked = new Set(library.batchSelectedIds);
      if (selectedId !== tickedFromId && !ticked.has(selectedId ?? '')) return [];
      return photos().flatMap(({ id, missing }) => (ticked.has(id) && !missing ? [id] : []));
    },
    rangeFrom(photoId: string | null) {
      lastBatchAnchorId = photoId;
    },
    swallowNextClick() {
      swallowClick = true;
    },

    /** Answers the photo of a plain press, whose click is still to come. */
    press(event: PointerEvent): LibraryPhoto | undefined {
      swallowClick = false;
      const photo = photoUnder(event);
      if (event.button !== 0 || !photo || photo.missing) return undefined;
      const source = sourceOf(event);
      const { shiftKey, toggleKey } = modifiersFromPointer(event);
      if (shiftKey || (toggleKey && source === 'cell')) {
        choose(photo, event, source);
        swallowClick = true;
        return undefined;
      }
      return source === 'cell' ? photo : undefined;
    },
    click(event: MouseEvent) {
      const photo = photoUnder(event);
      if (photo && !swallowClick) choose(photo, event, sourceOf(event));
      swallowClick = false;
    },
    /** To the first photo from there on that is not missing. Answers its place. */
    goTo(event: KeyboardEvent, from: number, direction: number): number | undefined {
      let index = from;
      while (photos()[index]?.missing) index += direction;
      const photo = photos()[index];
      if (!photo) return undefined;
      // Like a click, Shift ranges from the last photo that was chosen.
      if (event.shiftKey) lastBatchAnchorId ??= library.selectedPhotoId;
      choose(photo, event, 'cell');
      if (!event.shiftKey) passedTicks = library.batchSelectedIds;
      return index;
    },
  };
}
