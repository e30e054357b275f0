import type { InspectViewportRequest, InspectViewportResult } from '../inspect-overlay';
import { optional, request } from './entry';

export const editorInspect = {
  gradeInspectViewport: optional(
    request<InspectViewportResult>()((viewport: InspectViewportRequest) => [viewport]),
  ),
};
