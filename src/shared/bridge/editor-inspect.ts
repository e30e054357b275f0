/*
 * Declares the request for an inspected viewport. Its strokes go through the same packer as those
 * of `renderPreview`, always with the flag that is set there for drag frames.
 */
import type { InspectViewportResult, SentInspectRequest, SentInspectResult } from '../inspect-overlay';
import { frameStrokes } from './editor-session';
import { optional, picture, request } from './entry';

export const editorInspect = {
  gradeInspectViewport: optional(
    picture(
      request<SentInspectResult | InspectViewportResult>()(
        (viewport: SentInspectRequest) => [{ ...viewport, params: frameStrokes.pack(viewport.params, true) }],
        (viewport) => [{ ...viewport, params: frameStrokes.read(viewport.params) }],
      ),
    ),
  ),
};
