import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { EXPORT_FORMAT_OPTIONS, type ExportImageFormat } from '#shared/export-types';
import type { FullResFrame } from '#shared/pixel-frames';
import { isPhotoFile } from '#shared/photo-files';
import { addFile } from '#shell/add-file';
import { readCaptureData } from '../decode/capture-data';
import { embedCaptureData } from './embed-capture-data';
import { encodeFrame, type EncodeOptions } from '../export-encode';
import type { WatermarkStamp } from './watermark-stamp';

export const extensionFor = (format: ExportImageFormat) =>
  EXPORT_FORMAT_OPTIONS.find(({ id }) => id === format)!.extension;

/** Of a photo's path or name. "DSC.0001" has no extension: only those of photos are cut. */
export function exportBaseName(photo: string): string {
  const name = basename(photo.replaceAll('\\', '/'));
  return isPhotoFile(name) ? name.slice(0, name.lastIndexOf('.')) : name;
}

export interface ExportOutput extends EncodeOptions {
  stamp?: WatermarkStamp;
  /** With a watermark, the photo is written a second time without it. */
  alsoExportClean?: boolean;
}

export interface EncodedPhoto {
  content: Buffer;
  clean?: Buffer;
}

/** The frame carries the watermark afterwards. */
export async function encodePhoto(
  frame: FullResFrame,
  sourcePath: string,
  { stamp, alsoExportClean, ...options }: ExportOutput,
): Promise<EncodedPhoto> {
  const captureData = await readCaptureData(sourcePath).catch((error) => {
    console.warn(`[export] no capture data of ${sourcePath}:`, error);
    return null;
  });
  const encode = async () =>
    embedCaptureData(
      await encodeFrame(frame, options),
      options.format,
      frame,
      captureData ?? { main: [], exif: [] },
    );
  if (!stamp) return { content: await encode() };
  const clean = alsoExportClean ? await encode() : undefined;
  await stamp(frame);
  return { content: await encode(), clean };
}

export interface WrittenPhoto {
  /** With the watermark, if there is any. */
  destPath: string;
  cleanPath?: string;
}

/** Both files or none. */
export async function addPhoto(
  { content, clean }: EncodedPhoto,
  folder: string,
  base: string,
  extension: string,
  given?: Set<string>,
): Promise<WrittenPhoto> {
  const destPath = await addFile(folder, { base, extension }, content, given);
  given?.add(destPath);
  if (!clean) return { destPath };
  try {
    const cleanPath = await addCleanCopy(clean, folder, destPath, extension, given);
    given?.add(cleanPath);
    return { destPath, cleanPath };
  } catch (error) {
    await rm(destPath, { force: true });
    throw error;
  }
}

export const addCleanCopy = (
  clean: Buffer,
  folder: string,
  file: string,
  extension: string,
  given?: Set<string>,
) => addFile(folder, { base: exportBaseName(file), mark: '_无水印', extension }, clean, given);
