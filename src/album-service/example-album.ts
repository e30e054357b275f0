import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isPhotoFile } from '#shared/photo-files';
import { addAlbum } from './albums';
import { addOriginal } from './originals';
import type { Service } from './service';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Guests send their photos by ways that end elsewhere: without it, a new account would have nothing to try. */
export async function addExampleAlbum(service: Service, ownerId: number, pictures: string) {
  const folder = join(pictures, 'example');
  const names = (await readdir(folder)).filter((name) => isPhotoFile(name)).sort();
  const albumId = addAlbum(service, ownerId, {
    albumName: '示例相册',
    activityStartTime: new Date(service.now()).toISOString(),
    activityEndTime: new Date(service.now() + DAY_MS).toISOString(),
    description: '用来试用云相册的示例照片，可随时删除。',
    enableManualRetouch: true,
    enableAiRetouch: false,
  });
  for (const name of names) await addOriginal(service, albumId, join(folder, name), name);
}
