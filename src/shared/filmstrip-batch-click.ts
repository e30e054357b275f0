export interface FilmstripBatchClick {
  photoId: string;
  shiftKey: boolean;
  toggleKey: boolean;
  /** From which photo a range runs: none before the first click. */
  anchorId: string | null;
}

/** What a click on a photo does, in the film strip and in the gallery alike. */
export type FilmstripBatchClickPlan = { nextAnchorId: string } & (
  { type: 'open' | 'toggle' | 'start-range'; id: string } | { type: 'range'; fromId: string; toId: string }
);
