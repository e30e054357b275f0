export interface RefreshResolutionOptions {
  skipRender?: boolean;
  /** The refine generation that the caller started in. */
  refineToken?: number;
}

export async function refreshPreviewResolution(_longEdge: number, _options?: RefreshResolutionOptions) {}

export async function requestPreviewRefine(_longEdge: number) {}

export function cancelPreviewRefinePass() {}
