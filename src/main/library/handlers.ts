import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { LibraryPhoto } from '#shared/library-types';
import type { NativeDialogs } from '#shell/port';

const IMAGE_EXTENSIONS = ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp'];

export function libraryHandlers({ dialogs }: { dialogs: NativeDialogs }) {
  return {
    async 'library:openPhotos'() {
      const paths = await dialogs.openFiles({
        title: '选择照片',
        filters: [{ name: '照片', extensions: IMAGE_EXTENSIONS }],
        multiple: true,
      });
      return paths.length > 0 ? photosOfPaths(paths) : null;
    },
    'library:resolvePaths': photosOfPaths,
  } satisfies Partial<RequestHandlers>;
}

async function photosOfPaths(paths: string[]): Promise<LibraryPhoto[]> {
  const photos = await Promise.all(paths.map((path) => photoOfPath(path).catch(() => null)));
  return photos.filter((photo) => photo !== null);
}

async function photoOfPath(path: string): Promise<LibraryPhoto | null> {
  const ext = extname(path).slice(1).toLowerCase();
  const file = await stat(path);
  if (!file.isFile() || !IMAGE_EXTENSIONS.includes(ext)) return null;
  return { id: randomUUID(), path, name: basename(path), ext, size: file.size, mtimeMs: file.mtimeMs };
}
