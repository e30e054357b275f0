/*
 * Lets the user pick a logo, reads it again by its path and cuts it. Each way goes through
 * `readLogo`, which limits size and format and gives errors the user can read. Picking and cutting
 * return failures as answers, whereas reading by path rejects.
 */
import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import type { RequestHandlers } from '#shared/bridge/channels';
import { MIB } from '#shared/byte-units';
import { croppedPixelRect } from '#shared/displayed-frame';
import { WATERMARK_TOO_LARGE_MESSAGE } from '#shared/export-watermark';
import type { DesktopShell } from '#shell/port';
import { replaceFile } from '#shell/replace-file';

const MAX_BYTES = 10 * MIB;

/**
 * A class of its own lets `readLogo` pass it on unchanged and the picker name the reason.
 */
class LogoTooLarge extends Error {}

export function watermarkHandlers({ dialogs, folders }: Pick<DesktopShell, 'dialogs' | 'folders'>) {
  return {
    async 'editor:pickWatermarkImage'() {
      const [path] = await dialogs.openFiles({
        title: '选择水印图片',
        filters: [{ name: 'JPG / PNG 图片', extensions: ['png', 'jpg', 'jpeg'] }],
      });
      if (!path) return null;
      try {
        return { ok: true, path, dataUrl: dataUrlOf(await readLogo(path)) };
      } catch (error) {
        const reason = error instanceof LogoTooLarge ? 'too_large' : 'error';
        return { ok: false, reason, message: (error as Error).message };
      }
    },

    'editor:readWatermarkDataUrl': async (path) => dataUrlOf(await readLogo(path)),

    /** The cut logo is a file of its own; the one it comes from stays as it is. */
    async 'editor:cropWatermarkImage'(sourcePath, crop) {
      try {
        const logo = await readLogo(sourcePath);
        // The size as seen upright, since `crop` refers to that; a picture stored lying has its
        // sides swapped.
        const { width, height } = (await sharp(logo.content).metadata()).autoOrient;
        const { x, y, ...size } = croppedPixelRect(width, height, crop);
        // Turned before it is cut, so that the rectangle and the pixels share the same
        // coordinates.
        const content = await sharp(logo.content)
          .autoOrient()
          .extract({ left: x, top: y, ...size })
          .toFormat(logo.format, logo.format === 'jpeg' ? { quality: 95, chromaSubsampling: '4:4:4' } : {})
          .toBuffer();
        // Named by content: the same cut lands in the same folder again, and different cuts of one
        // logo don't overwrite each other.
        const id = createHash('sha256').update(content).digest('hex').slice(0, 32);
        // The name stays: the user knows the logo by it.
        const path = join(folders.data, 'watermarks', id, basename(sourcePath));
        await replaceFile(path, content);
        return { ok: true, path, dataUrl: dataUrlOf({ ...logo, content }) };
      } catch (error) {
        return { ok: false, message: (error as Error).message };
      }
    },
  } satisfies Partial<RequestHandlers>;
}

interface Logo {
  format: 'jpeg' | 'png';
  content: Buffer;
}

async function readLogo(path: string): Promise<Logo> {
  try {
    // Asked before reading, so a huge file never gets into memory. Exactly 10 MiB still passes.
    if ((await stat(path)).size > MAX_BYTES) throw new LogoTooLarge(WATERMARK_TOO_LARGE_MESSAGE);
    const content = await readFile(path);
    // The content decides, not the extension. Another format that sharp can read falls through to
    // the error at the end.
    const { format } = await sharp(content).metadata();
    if (format === 'jpeg' || format === 'png') return { format, content };
  } catch (error) {
    // All other failures are logged and end in the one general message below.
    if (error instanceof LogoTooLarge) throw error;
    console.warn('[export] the logo could not be read:', error);
  }
  throw new Error('图片无法读取，请选择 JPG 或 PNG 图片');
}

const dataUrlOf = ({ format, content }: Logo) => `data:image/${format};base64,${content.toString('base64')}`;
