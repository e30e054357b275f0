import type { OverlayOptions } from 'sharp';
import type { AlbumDecorationItem } from '#shared/album-decoration-types';
import { DOTS_PER_INCH } from '#shared/export-types';
import { resolveDecorationEditorRect } from '#shared/decoration-placement';
import type { ServiceFiles } from './files';
import { loadSharp, READ_OPTIONS } from './load-sharp';

interface Size {
  width: number;
  height: number;
}

/**
 * Answers photos as streams, in their own size and format, with the stickers in their pixels. The lowest comes first.
 * Most photos of an album have one size, so the last one's stickers are kept.
 */
export function stickerBurner(stickers: readonly AlbumDecorationItem[], pathOf: ServiceFiles['pathOf']) {
  let laidOut: (Size & { overlays: OverlayOptions[] }) | undefined;

  return async (photo: string) => {
    const sharp = await loadSharp();
    const { autoOrient: size, format, chromaSubsampling } = await sharp(photo).metadata();
    if (laidOut?.width !== size.width || laidOut.height !== size.height) {
      // Stickers as large as a photo are heavy: those of two sizes never stand side by side.
      laidOut = undefined;
      laidOut = { ...size, overlays: await layOut(stickers, size, pathOf) };
    }
    const { overlays } = laidOut;
    const burnt = sharp(photo, READ_OPTIONS).autoOrient().composite(overlays).keepExif().keepXmp();
    if (format === 'png') return burnt.png();
    // The codec library keeps the density of the others alone.
    if (format === 'webp') return burnt.withDensity(DOTS_PER_INCH).webp({ quality: 95 });
    if (format === 'tiff') return burnt.withDensity(DOTS_PER_INCH).tiff({ compression: 'lzw' });
    return burnt.withIccProfile('srgb').jpeg({ quality: 95, chromaSubsampling });
  };
}

async function layOut(
  stickers: readonly AlbumDecorationItem[],
  size: Size,
  pathOf: ServiceFiles['pathOf'],
): Promise<OverlayOptions[]> {
  const sharp = await loadSharp();

  async function overlayOf(sticker: AlbumDecorationItem) {
    const picture = pathOf(sticker.imageKey)!;
    const own = await sharp(picture).metadata();
    const rect = resolveDecorationEditorRect(sticker, {
      photoWidth: size.width,
      photoHeight: size.height,
      stickerWidth: own.autoOrient.width,
      stickerHeight: own.autoOrient.height,
      variantKey: variantFor(size),
    });
    const { data, info } = await sharp(picture, READ_OPTIONS)
      .autoOrient()
      .toColourspace('srgb')
      .resize(atLeastOne(rect.width), atLeastOne(rect.height), { fit: 'fill' })
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    // Not in one go with the above: the alpha of some pictures comes only there.
    const turned = await sharp(data, { raw: { width: info.width, height: info.height, channels: 4 } })
      .linear([1, 1, 1, sticker.opacity], [0, 0, 0, 0])
      .rotate(sticker.rotation, { background: '#0000' })
      .raw()
      .toBuffer({ resolveWithObject: true });
    const { width, height } = turned.info;
    const left = Math.round(rect.x + (rect.width - width) / 2);
    const top = Math.round(rect.y + (rect.height - height) / 2);
    return cutToPhoto({ left, top, width, height }, turned.data);
  }

  /** A sticker may stand out over the photo's edge. */
  async function cutToPhoto(rect: Size & { left: number; top: number }, data: Buffer) {
    const left = Math.max(rect.left, 0);
    const top = Math.max(rect.top, 0);
    const width = Math.min(rect.left + rect.width, size.width) - left;
    const height = Math.min(rect.top + rect.height, size.height) - top;
    if (width <= 0 || height <= 0) return [];
    const input = await sharp(data, { raw: { width: rect.width, height: rect.height, channels: 4 } })
      .extract({ left: left - rect.left, top: top - rect.top, width, height })
      .raw()
      .toBuffer();
    return [{ input, raw: { width, height, channels: 4 as const }, left, top }];
  }

  return (await Promise.all(stickers.map(overlayOf))).flat();
}

const atLeastOne = (length: number) => Math.max(Math.round(length), 1);

function variantFor({ width, height }: Size) {
  if (width === height) return 'square';
  return width > height ? 'landscape' : 'portrait';
}
