import { fileNameOf } from './photo-files';

/**
 * How the photos of an album are called. Every second camera has an IMG_0001.JPG, so an original lies on
 * each machine under its number in the album and its own name. The whole of it stands for the photo wherever
 * the machines and the service speak of one; clients read the name without the number.
 */

/** Leaves room for the number, and for what files are called while they are written. */
const MAX_NAME_BYTES = 200;

/** A name from outside as one part of a path, on any of the systems; may come out empty. */
export function cleanName(name: string): string {
  return (
    name
      .normalize('NFC')
      // eslint-disable-next-line no-control-regex
      .replace(/[<>:"/\\|?*\u0000-\u001f\u007f]/g, ' ')
      .replace(/\s+/g, ' ')
      .trim()
      .replace(/[. ]+$/, '')
  );
}

/** The same on every machine and in the service. */
export function localOriginalName(recordId: number, fileName: string): string {
  const name = cleanName(fileName);
  const extension = /\.[^. ]{1,10}$/.exec(name)?.[0] ?? '';
  const stem = name.slice(0, name.length - extension.length);
  return `${recordId}_${cutToBytes(stem, MAX_NAME_BYTES - extension.length) || '照片'}${extension}`;
}

function cutToBytes(text: string, maxBytes: number): string {
  let bytes = 0;
  let cut = '';
  for (const character of text) {
    const code = character.codePointAt(0)!;
    bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    if (bytes > maxBytes) break;
    cut += character;
  }
  return cut.trimEnd();
}

/**
 * The number before an original's name; null without one. Other photos may have names of that kind as well,
 * so whoever looks the record up compares its whole name, too.
 */
export function recordIdOf(localName: string): number | null {
  const recordId = Number(/^([1-9]\d*)_./.exec(fileNameOf(localName))?.[1]);
  return Number.isSafeInteger(recordId) ? recordId : null;
}

/** How names are compared: neither their case nor how a system composes its letters tells two photos apart. */
export const photoNameKey = (fileName: string) => fileName.normalize('NFC').trim().toLowerCase();

/** What a finished photo is called in the album: the original's name as the camera gave it. */
export const resolveUploadFileName = (localPath: string, originalFileName?: string) =>
  fileNameOf(originalFileName || localPath).replace(/^\d+_(?=.)/, '');

/** Finished photos are JPEG files, whatever their originals were. */
export const canonicalJpgName = (fileName: string) => `${fileName.replace(/(?<=.)\.[^.]*$/, '')}.jpg`;
