import { mkdir, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import {
  EXPORT_FORMAT_OPTIONS,
  type ExportImageRequest,
  type ExportProgressEvent,
} from '#shared/export-types';
import { withoutBlackCorners } from '#shared/crop-fit';
import { extensionOf } from '#shared/photo-files';
import type { NativeDialogs } from '#shell/port';
import { replaceUserFile } from '#shell/replace-file';
import type { PhotoThumbRegistry } from '../../library/photo-thumb-registry';
import { autoColorOfFile } from '../export/auto-color-of-file';
import {
  addCleanCopy,
  addPhoto,
  encodePhoto,
  exportBaseName,
  extensionFor,
  type WrittenPhoto,
} from '../export/files';
import { giveBackRgba, holdExportMemory } from '../export/memory';
import { openFindings } from '../findings/photo-findings';
import { renderSource } from '../export-render';
import { openSource } from '../decode/source-decoder';
import { watermarkStampFor } from '../export/watermark-stamp';
import { sessionOfPhoto } from './state';

interface Surroundings {
  dialogs: Pick<NativeDialogs, 'saveFile'>;
  /** Where the dialog begins. */
  folder: string;
  photos: Pick<PhotoThumbRegistry, 'areInOneProject'>;
  onProgress(event: ExportProgressEvent): void;
  /** Gets the work itself, once the user has chosen. */
  onWork(work: Promise<unknown>): void;
}

/** Writes the open photo to a file and answers its path, or null when the user chose no place for it. */
export async function exportActivePhoto(
  request: ExportImageRequest,
  { dialogs, folder, photos, onProgress, onWork }: Surroundings,
): Promise<string | null> {
  // All that is the photo's, before the user takes time for the dialog and perhaps opens another one.
  const { sourcePath, raw, findings, autoColorBase } = openPhoto(request.previewSessionId);
  const { photo, known } = findings;
  const { params, geometry, format, quality, alsoExportClean, destDir } = request;
  // The preview may not be developed for the last move of these sliders yet.
  const decodeOptions = { ...raw, wbTemperature: params.temperature, wbTint: params.tint };
  const extension = extensionFor(format);
  const base = exportBaseName(request.suggestedFileName);

  let chosen: string | null = null;
  if (!destDir) {
    const { label } = EXPORT_FORMAT_OPTIONS.find(({ id }) => id === format)!;
    chosen = await dialogs.saveFile({
      title: '导出照片',
      suggestedPath: join(folder, `${base}.${extension}`),
      filters: [{ name: label, extensions: [extension] }],
    });
    if (!chosen) return null;
    // Nor the camera's own JPEG beside a RAW photo, whose export is named like it.
    const places = [chosen, await realPath(chosen)];
    if (
      places.includes(await realPath(sourcePath)) ||
      places.some((place) => photos.areInOneProject(place, sourcePath))
    )
      throw new Error('不能覆盖原照片，请换一个文件名或文件夹');
  }

  const tell = (event: Omit<ExportProgressEvent, 'sourcePath'>) => onProgress({ sourcePath, ...event });
  const work = holdExportMemory(async () => {
    tell({ phase: 'started', ratio: 0.1 });
    // An album's folder for finished photos is made with the first one; never a drive that is away.
    if (destDir) await mkdir(destDir).catch(() => {});
    const stamp = await watermarkStampFor(request.watermark);
    const source = await openSource(sourcePath, decodeOptions);
    tell({ phase: 'progress', ratio: 0.4, message: '正在处理照片…' });
    const framing = withoutBlackCorners(source, geometry);
    const frame = await renderSource(source, params, framing, openFindings(photo, known), {
      awaited: true,
      autoColorBase: autoColorBase?.colour,
      aiAesthetic: autoColorBase?.aiAesthetic,
      // The AI has failed here, or is still at work.
      ...(request.autoColorApplied &&
        !autoColorBase && {
          colourFor: async (whole) => ({
            params,
            aiAesthetic: request.aiAesthetic,
            autoColorBase: await autoColorOfFile(whole, source.raw),
          }),
        }),
    });
    tell({ phase: 'progress', ratio: 0.7, message: '正在写入文件…' });
    const encoded = await encodePhoto(frame, sourcePath, { format, quality, stamp, alsoExportClean });
    giveBackRgba(frame.pixels);

    let written: WrittenPhoto;
    if (chosen && isNamedLike(chosen, extension)) {
      // The user has agreed to replace what is there. That does not go for the copy beside it.
      await replaceUserFile(chosen, encoded.content);
      written = { destPath: chosen };
      if (encoded.clean) {
        written.cleanPath = await addCleanCopy(encoded.clean, dirname(chosen), chosen, extension);
      }
    } else if (chosen) {
      written = await addPhoto(encoded, dirname(chosen), exportBaseName(basename(chosen)), extension);
    } else {
      written = await addPhoto(encoded, destDir!, base, extension);
    }
    const { destPath, cleanPath } = written;
    tell({ phase: 'progress', ratio: 1, warnings: frame.warnings, cleanPath });
    return destPath;
  });
  onWork(work);
  return work;
}

function openPhoto(previewSessionId?: string) {
  try {
    return sessionOfPhoto(previewSessionId);
  } catch (error) {
    throw new Error('照片还没有打开，请稍后再导出', { cause: error });
  }
}

const SPELLINGS: Record<string, string> = { jpeg: 'jpg', tif: 'tiff' };

function isNamedLike(file: string, extension: string): boolean {
  const own = extensionOf(file);
  return (SPELLINGS[own] ?? own) === extension;
}

/** As the disk spells it: most file systems take "IMG.jpg" for "IMG.JPG". */
const realPath = (path: string) => realpath(path).catch(() => path);
