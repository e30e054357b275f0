import { triggerRef } from 'vue';
import { clamp } from '#shared/clamp';
import { planCullingMarks } from '#shared/culling-marks';
import type { CullingDecision } from '#shared/culling-types';
import {
  DEFAULT_PHOTO_MARKS,
  type PhotoColorLabel,
  type PhotoFlag,
  type PhotoIdRemap,
  type PhotoMarks,
} from '#shared/library-types';
import { persistExportedIds, persistMarks, type LibraryState } from './state';

/** As the marks were at some time: entries are replaced, never changed inside. A later look has a higher number. */
export type MarksThen = ReadonlyMap<string, { look: number; marks?: PhotoMarks }>;

export function markActions(state: LibraryState) {
  let looks = 0;
  /** By photo that was replaced, the last look at its marks before those of the other one were taken from them. */
  const parted = new Map<string, number>();

  const markFor = (photoId: string): PhotoMarks => state.marks.value[photoId] ?? DEFAULT_PHOTO_MARKS;

  /** Null takes a photo's entry away. */
  function write(changed: ReadonlyMap<string, PhotoMarks | null>) {
    const marks = state.marks.value;
    for (const [id, entry] of changed) {
      if (entry) marks[id] = entry;
      else delete marks[id];
    }
    triggerRef(state.marks);
    persistMarks(state, [...changed.keys()]);
  }

  function setMarks(photoIds: readonly string[], changed: Partial<PhotoMarks>) {
    write(new Map(photoIds.map((id) => [id, { ...markFor(id), ...changed }])));
  }

  return {
    markFor,
    setRating(photoId: string, rating: number) {
      setMarks([photoId], { rating: clamp(Math.round(rating), 0, 5) });
    },
    /** The flag that a photo already has is taken off. */
    setFlag(photoId: string, flag: PhotoFlag) {
      setMarks([photoId], { flag: markFor(photoId).flag === flag ? 'none' : flag });
    },
    /** The label that a photo already has is taken off. */
    setColorLabel(photoId: string, colorLabel: PhotoColorLabel) {
      setMarks([photoId], { colorLabel: markFor(photoId).colorLabel === colorLabel ? 'none' : colorLabel });
    },
    /** Many photos in one write. */
    setMarks,

    marksOfList(): MarksThen {
      const look = ++looks;
      return new Map(state.photos.value.map(({ id }) => [id, { look, marks: state.marks.value[id] }]));
    },
    /**
     * Each photo has taken the place of another one, which was found out only after a while: the marks that were given
     * since then are its own.
     */
    partLaterMarks(replaced: readonly PhotoIdRemap[], then: MarksThen) {
      const changed = new Map<string, PhotoMarks | null>();
      for (const { from, to } of replaced) {
        const seen = then.get(from);
        // It may be found out several times before the list has followed.
        if (!seen || seen.look <= (parted.get(from) ?? 0)) continue;
        parted.set(from, looks);
        const [before, now] = [seen.marks, state.marks.value[from]];
        if (before === now || !now) continue;
        const old = before ?? DEFAULT_PHOTO_MARKS;
        const given = Object.entries(now).filter(([mark, value]) => value !== old[mark as keyof PhotoMarks]);
        changed.set(to, { ...markFor(to), ...Object.fromEntries(given) });
        changed.set(from, before ?? null);
      }
      if (changed.size > 0) write(changed);
    },

    /** Answers how many photos changed. */
    applyCullingMarks(decisions: readonly CullingDecision[], options: { keepManualMarks: boolean }): number {
      const marks = state.marks.value;
      const plans = planCullingMarks(decisions, marks, options);
      state.cullingMarksBackup.value =
        plans.length > 0
          ? Object.fromEntries(plans.map(({ photoId }) => [photoId, marks[photoId] ?? null]))
          : null;
      if (plans.length === 0) return 0;
      write(
        new Map(
          plans.map(({ photoId, rating, flag, colorLabel }) => [photoId, { rating, flag, colorLabel }]),
        ),
      );
      return plans.length;
    },
    /** Each photo that was marked is as it was before, also where its marks were changed by hand since. */
    undoCullingMarks(): boolean {
      const backup = state.cullingMarksBackup.value;
      if (!backup) return false;
      state.cullingMarksBackup.value = null;
      write(new Map(Object.entries(backup)));
      return true;
    },

    markExported(photoId: string) {
      if (state.exportedIds.value.includes(photoId)) return;
      state.exportedIds.value = [...state.exportedIds.value, photoId];
      persistExportedIds(state);
    },
  };
}
