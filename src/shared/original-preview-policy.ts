export type EditorStatus = 'idle' | 'loading' | 'rendering' | 'ready' | 'error';
export type OriginalPreviewStatus = 'idle' | 'loading' | 'ready' | 'error';

/** The unedited preview comes from the open photo's session. */
export const canFetchOriginalPreview = (editor: EditorStatus): boolean =>
  editor === 'ready' || editor === 'rendering';

/** Whether a missing unedited preview is a failure, and not merely still to come. */
export function originalPreviewMissIsFailure(editor: EditorStatus, original: OriginalPreviewStatus): boolean {
  return original === 'error' || (original === 'ready' && canFetchOriginalPreview(editor));
}
