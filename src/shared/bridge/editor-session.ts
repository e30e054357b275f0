import type { AiHealth } from '../ai-runtime';
import type { RawDecodeOptions, RawDecodeSource, RawDenoiseMode, RawWbMode } from '../editor-types';
import type { KeptSync } from '../kept-sync';
import { createStrokeWay, editWithStrokes } from '../packed-strokes';
import type { PersistedPhotoEdit } from '../photo-edit-types';
import type { RenderRequest, ShownPart } from '../portrait-geometry-protocol';
import type {
  PreviewFrame,
  PreviewOpenResult,
  ReleasedPreviewCaches,
  SentPreviewFrame,
} from '../preview-session-types';
import type { ProcessParams } from '../process-params';
import { optional, picture, request } from './entry';

// Frames follow each other with the same strokes; a file's steps hold many states of them.
export const frameStrokes = createStrokeWay();
const fileStrokes = createStrokeWay();

export const editorSession = {
  defaultParams: request<ProcessParams>()(() => []),
  openPreview: request<PreviewOpenResult>()(
    (sourcePath: string, longEdge?: number, options?: RawDecodeOptions) => [sourcePath, longEdge, options],
  ),
  prefetchDecodedPreview: optional(
    request<'decoded' | 'skipped'>()((sourcePath: string, longEdge: number, options?: RawDecodeOptions) => [
      sourcePath,
      longEdge,
      options,
    ]),
  ),

  // These five decode the open photo again. The session id names that photo: any of its sessions will do.
  setRawDecodeSource: request<PreviewOpenResult>()(
    (source: RawDecodeSource, longEdge: number, previewSessionId?: string) => [
      source,
      longEdge,
      previewSessionId,
    ],
  ),
  setRawWbMode: request<PreviewOpenResult>()(
    (mode: RawWbMode, longEdge: number, previewSessionId?: string) => [mode, longEdge, previewSessionId],
  ),
  setRawWbSliders: request<PreviewOpenResult>()(
    (temperature: number, tint: number, longEdge: number, previewSessionId?: string) => [
      temperature,
      tint,
      longEdge,
      previewSessionId,
    ],
  ),
  setRawLensCorrect: request<PreviewOpenResult>()(
    (enabled: boolean, longEdge: number, previewSessionId?: string) => [enabled, longEdge, previewSessionId],
  ),
  setRawDenoiseMode: request<PreviewOpenResult>()(
    (mode: RawDenoiseMode, longEdge: number, previewSessionId?: string) => [mode, longEdge, previewSessionId],
  ),

  renderPreview: picture(
    request<SentPreviewFrame>()(
      // A full frame tells all masks again.
      (params: ProcessParams, renderRequest?: RenderRequest) => [
        frameStrokes.pack(params, renderRequest?.previewPass === 'drag'),
        renderRequest,
      ],
      (params, renderRequest) => [frameStrokes.read(params), renderRequest],
    ),
  ),
  /** The hand will work on another part of the open photo: its first frame needn't wait for that. */
  prepareHand: optional(request<void>()((shown: ShownPart) => [shown])),
  renderOriginalPreview: picture(request<PreviewFrame>()(() => [])),
  releaseHighResPreviewCaches: optional(request<ReleasedPreviewCaches>()(() => [])),

  /** Null when the photo has no edit; an edit that can't be read is a failure instead. */
  readPhotoEdit: request<PersistedPhotoEdit | null>()((photoId: string, sourcePath?: string) => [
    photoId,
    sourcePath,
  ]),
  writePhotoEdit: request<void>()(
    (photoId: string, edit: PersistedPhotoEdit) => [photoId, editWithStrokes(edit, fileStrokes.pack)],
    (photoId, edit) => [photoId, editWithStrokes(edit, fileStrokes.read)],
  ),
  deletePhotoEdit: optional(request<void>()((photoId: string) => [photoId])),
  clearPhotoSoftwareCache: optional(
    request<void>()((photoId: string, sourcePath?: string) => [photoId, sourcePath]),
  ),

  keepSync: request<void>()((sync: KeptSync) => [sync]),
  endSync: request<void>()((id: string) => [id]),
  /** Oldest first. */
  keptSyncs: request<KeptSync[]>()(() => []),

  aiHealth: optional(request<AiHealth>()(() => [])),
  repairAiRuntime: optional(request<{ message: string }>()(() => [])),
  openAiLogs: optional(request<void>()(() => [])),
};
