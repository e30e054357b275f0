import type { EditGeometry } from '../editor-types';
import type { ExportImageFormat, ExportImageRequest, ExportProgressEvent } from '../export-types';
import type {
  ExportWatermark,
  WatermarkCropRect,
  WatermarkCropResult,
  WatermarkPickResult,
} from '../export-watermark';
import type { AiAesthetic } from '../layered-color-grade';
import type { ProcessParams } from '../process-params';
import { optional, push, request } from './entry';

export const editorExport = {
  /** Answers the written file's path, null when the user chose no place for it. */
  exportImage: request<string | null>()(
    (
      params: ProcessParams,
      geometry: EditGeometry,
      format: ExportImageFormat,
      quality: number,
      watermark: ExportWatermark | undefined,
      alsoExportClean: boolean,
      destDir: string | undefined,
      suggestedFileName: string,
      previewSessionId?: string,
      autoColorApplied?: boolean,
      aiAesthetic?: AiAesthetic | null,
    ): [ExportImageRequest] => [
      {
        params,
        geometry,
        format,
        quality,
        watermark,
        alsoExportClean,
        destDir,
        suggestedFileName,
        previewSessionId,
        autoColorApplied,
        aiAesthetic,
      },
    ],
  ),
  /** Once an export is likely: it then starts at once. Without parameters, the first photo gets those of its own edit. */
  prepareExport: optional(
    request<void>()((params: Partial<ProcessParams> | null, sourcePath: string) => [params, sourcePath]),
  ),
  onExportProgress: optional(push<ExportProgressEvent>()('editor:exportProgress')),

  pickWatermarkImage: optional(request<WatermarkPickResult>()(() => [])),
  readWatermarkDataUrl: optional(request<string>()((path: string) => [path])),
  cropWatermarkImage: optional(
    request<WatermarkCropResult>()((sourcePath: string, crop: WatermarkCropRect) => [sourcePath, crop]),
  ),
};
