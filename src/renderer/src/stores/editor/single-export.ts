import type { ExportImageFormat } from '#shared/export-types';

export interface ExportImageOptions {
  /** With a watermark: a second file without it. */
  alsoExportClean?: boolean;
  /** Without a folder the user is asked. */
  destDir?: string;
  suggestedFileName?: string;
}

/** What became of it is in the state: a path in `lastExportPath` when a file was written. */
export async function exportImage(
  _format: ExportImageFormat,
  _quality: number,
  _options?: ExportImageOptions,
) {}
