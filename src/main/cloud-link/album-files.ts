/*
 * Lets the user pick pictures, stickers and videos for an album, and uploads them. The picking
 * handlers only return a path, which the page later sends back with an upload request. Each upload
 * then goes through one shared function that checks extension and size, sends the file under the
 * held session and turns failures into a message. Videos also report progress and can be
 * cancelled, for which their handlers share a map of running uploads.
 */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { BridgeRegistry } from '#shared/bridge/registry';
import { MIB } from '#shared/byte-units';
import type { FilePickAnswer } from '#shared/cloud-album-types';
import { extensionOf } from '#shared/photo-files';
import type { DesktopShell, FileFilter } from '#shell/port';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService, TransferOptions, UploadName, UploadRequest } from '../net/album-service';
import { transferFailureText } from './failure-text';
import { withMediaAddresses } from './media-address';

/**
 * One object serves both as the filter of the file dialog and as the rule of the upload, so the
 * two can't drift apart.
 */
interface FileKind extends FileFilter {
  maxBytes: number;
  wrongKind: string;
  tooLarge: string;
}

const IMAGE: FileKind = {
  name: 'JPG / PNG 图片',
  extensions: ['jpg', 'jpeg', 'png'],
  maxBytes: 10 * MIB,
  wrongKind: '请选择 JPG 或 PNG 图片',
  tooLarge: '图片不能超过 10 MB',
};
/**
 * The size limit and its message come from `IMAGE`, so a change there applies to stickers too.
 */
const STICKER: FileKind = { ...IMAGE, name: 'PNG 图片', extensions: ['png'], wrongKind: '请选择 PNG 图片' };
const VIDEO: FileKind = {
  name: 'MP4 / MOV 视频',
  extensions: ['mp4', 'mov'],
  maxBytes: 150 * MIB,
  wrongKind: '请选择 MP4 或 MOV 视频',
  tooLarge: '视频不能超过 150 MB',
};

/**
 * The least time between two progress messages to the page, except for the last one.
 */
const PROGRESS_EVERY_MS = 100;

export interface AlbumFilesOptions {
  service: AlbumService;
  session: HeldSession;
  push: BridgeRegistry['push'];
  dialogs: DesktopShell['dialogs'];
}

/** Files of the user's own that an album shows beside its photos: media, logos, stickers. */
export function albumFileHandlers({ service, session, push, dialogs }: AlbumFilesOptions) {
  // Called once for each channel while the handlers are built; the function it returns is the
  // handler. A closed dialog gives no path and so `ok: false` without a message, as nothing went
  // wrong.
  const pick = (title: string, kind: FileKind) => async (): Promise<FilePickAnswer> => {
    const [path] = await dialogs.openFiles({ title, filters: [kind] });
    return path ? { ok: true, data: { path, name: basename(path) } } : { ok: false };
  };

  /** Nothing is sent that the album would refuse. */
  async function upload<Name extends UploadName>(
    name: Name,
    kind: FileKind,
    request: Omit<UploadRequest<Name>, 'token'> & { file: string },
    options?: TransferOptions,
  ) {
    try {
      // The path comes from the page and needn't stem from the dialog, so its filter alone would
      // not be enough.
      if (!kind.extensions.includes(extensionOf(request.file))) return { ok: false, message: kind.wrongKind };
      if ((await stat(request.file)).size > kind.maxBytes) return { ok: false, message: kind.tooLarge };
      // The token comes from the session, not from the page's request. Without an answer from it,
      // the result is a plain `ok: false`.
      const answer = await session.run((token) =>
        service.upload(name, { ...request, token } as UploadRequest<Name>, options),
      );
      return answer ? { ...answer, data: withMediaAddresses(answer.data) } : { ok: false };
    } catch (error) {
      // Must come before the general case: an abort also ends in an exception, and would otherwise
      // be logged and shown as a broken transfer.
      if (options?.signal?.aborted) return { ok: false, message: '已取消' };
      console.error('[cloud-link] upload failed:', error);
      return { ok: false, message: transferFailureText(error) };
    }
  }

  // Running video uploads by the id that the page gave them. An entry lives exactly as long as its
  // upload, so a cancel request can find it.
  const videos = new Map<string, AbortController>();

  return {
    'cloudLink:pickAlbumImageFile': pick('选择图片', IMAGE),
    'cloudLink:pickAlbumVideoFile': pick('选择视频', VIDEO),
    'cloudLink:pickWatermarkFile': pick('选择水印图片', IMAGE),
    'cloudLink:pickDecorationPng': pick('选择贴纸', STICKER),

    'cloudLink:uploadOssFile': ({ filePath }) => upload('uploadOssFile', IMAGE, { file: filePath }),
    'cloudLink:uploadWatermarkImage': ({ filePath, albumId, position }) =>
      upload('uploadWatermarkImage', IMAGE, { file: filePath, args: { albumId, position } }),
    'cloudLink:uploadStickerToLibrary': ({ filePath, name }) =>
      upload('uploadStickerToLibrary', STICKER, { file: filePath, args: { name } }),

    async 'cloudLink:uploadPrefaceVideo'({ filePath, albumId, uploadId }) {
      const cancel = new AbortController();
      videos.set(uploadId, cancel);
      let lastPush = 0;
      const onProgress = (bytesDone: number, bytesTotal: number) => {
        // Steps at 0, 40 and 120 ms after a push give one message, at 120. The final step passes
        // regardless of time, or the page could stay short of the end.
        if (bytesDone < bytesTotal && performance.now() - lastPush < PROGRESS_EVERY_MS) return;
        lastPush = performance.now();
        push('cloudLink:prefaceVideoProgress', { uploadId, bytesDone, bytesTotal });
      };
      try {
        const request = { file: filePath, args: { albumId } };
        // The `await` matters: without it, `finally` would remove the controller while the upload
        // still runs, and cancelling would find nothing.
        return await upload('uploadPrefaceVideo', VIDEO, request, { signal: cancel.signal, onProgress });
      } finally {
        videos.delete(uploadId);
      }
    },
    'cloudLink:cancelPrefaceVideoUpload'({ uploadId }) {
      const cancel = videos.get(uploadId);
      cancel?.abort();
      // Tells only whether such an upload was running. Its end is told by the answer to the upload
      // request itself.
      return { ok: cancel !== undefined };
    },
  } satisfies Partial<RequestHandlers>;
}
