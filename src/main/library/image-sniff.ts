import { extensionOf } from '#shared/photo-files';

const signatures = {
  jpg: /^\xff\xd8\xff/,
  png: /^\x89PNG\r\n\cZ\n/,
  // Also how most RAW files begin.
  tif: /^(II[*+]\0|MM\0[*+])/,
  webp: /^RIFF.{4}WEBP/s,
  avif: /^.{4}ftypavi[fs]/s,
  heic: /^.{4}ftyp(mif1|msf1|he[iv][cxms])/s,
};
/** Called by the suffix that its files usually have. */
export type ImageKind = keyof typeof signatures;
const kinds = Object.keys(signatures) as ImageKind[];

export const SIGNATURE_BYTES = 16;

const otherSuffixes: Record<string, ImageKind> = { jpeg: 'jpg', tiff: 'tif', heif: 'heic' };

/** What the name says. Phones lie: `sniffImageKindFromBytes` tells what the file holds. */
export function extToImageKind(path: string): ImageKind | undefined {
  const extension = extensionOf(path);
  return otherSuffixes[extension] ?? kinds.find((kind) => kind === extension);
}

export function sniffImageKindFromBytes(head: Uint8Array): ImageKind | undefined {
  const text = Buffer.from(head.subarray(0, SIGNATURE_BYTES)).toString('latin1');
  return kinds.find((kind) => signatures[kind].test(text));
}

export const extensionForImageKind = (kind: ImageKind) => `.${kind}`;
