import type { SentInspectRequest, SentInspectResult } from '../inspect-overlay';
import { optional, request } from './entry';

export const editorInspect = {
  gradeInspectViewport: optional(request<SentInspectResult>()((viewport: SentInspectRequest) => [viewport])),
};
