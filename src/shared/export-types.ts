import type { EditGeometry } from './editor-types';
import type { ExportWatermark } from './export-watermark';
import type { AiAesthetic } from './layered-color-grade';
import type { ProcessParams } from './process-params';

/** In the dialogs' order, the first being their default. */
export const EXPORT_FORMAT_OPTIONS = [
  { id: 'jpeg', label: 'JPEG', extension: 'jpg', supportsQuality: true },
  { id: 'png', label: 'PNG', extension: 'png', supportsQuality: false },
  { id: 'tiff', label: 'TIFF', extension: 'tiff', supportsQuality: true },
  { id: 'webp', label: 'WebP', extension: 'webp', supportsQuality: true },
] as const;
export type ExportImageFormat = (typeof EXPORT_FORMAT_OPTIONS)[number]['id'];

/** As for print: layout programs place a photo in the size that follows from it. */
export const DOTS_PER_INCH = 300;

/** The export of the photo that is open in the editor. */
export interface ExportImageRequest {
  params: ProcessParams;
  geometry: EditGeometry;
  format: ExportImageFormat;
  /** 1..100; formats without a quality ignore it. */
  quality: number;
  watermark?: ExportWatermark;
  /** With a watermark only: a second file without it. */
  alsoExportClean: boolean;
  /** Without a folder the user is asked. */
  destDir?: string;
  suggestedFileName: string;
  /** Names the photo meant, whichever is open when the request arrives. */
  previewSessionId?: string;
  /** The edit has AI colour, even if the preview could not be given it. */
  autoColorApplied?: boolean;
  /** The AI's share of the parameters. */
  aiAesthetic?: AiAesthetic | null;
}

export interface ExportProgressEvent {
  /** Exports may run side by side; without it, the one that is followed is meant. */
  sourcePath?: string;
  /** "started" once it is known where the file goes. */
  phase: 'started' | 'progress';
  /** 0..1, never falling. */
  ratio?: number;
  message?: string;
  /** With the last event: one text for each effect that could not be applied. */
  warnings?: string[];
  /** With the last event: the second file, without the watermark. */
  cleanPath?: string;
}

/** One row of the export list. */
export interface ExportHistoryJob {
  /** Begins with "batch-" or "single-". */
  id: string;
  name: string;
  total: number;
  succeeded: number;
  failed: number;
  status: 'running' | 'done' | 'cancelled' | 'error';
  /** Null until known. */
  destDir: string | null;
  /** In ms since the epoch, as is the end. */
  createdAt: number;
  finishedAt: number | null;
  /** Why it failed, or which effects are missing in its files. */
  message?: string;
}
