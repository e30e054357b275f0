export const STALE_PREVIEW_HINT_DELAY_MS = 800;

export interface StalePreviewInput {
  previewStale: boolean;
  rendering: boolean;
  cropTab: boolean;
  /** How long the preview has been busy without a break. */
  staleForMs: number;
}

/** What tells that the frame on show is older than the edit. The frame itself is never veiled. */
export function stalePreviewChrome({ previewStale, rendering, cropTab, staleForMs }: StalePreviewInput) {
  const busy = previewStale || rendering;
  return {
    coverCanvas: false,
    showCornerHint: busy && !cropTab && staleForMs >= STALE_PREVIEW_HINT_DELAY_MS,
    statusBarStale: busy,
  };
}
