import type { FilePickAnswer } from '#shared/cloud-album-types';

/** Without a text of the main process, the user has changed their mind: screens then show nothing. */
async function pick(answer: Promise<FilePickAnswer>) {
  const { ok, data, message } = await answer;
  return ok && data
    ? { ok: true as const, message: 'ok', ...data }
    : { ok: false as const, message: message || '已取消' };
}

export const pickDecorationPng = () => pick(api.cloudLink.pickDecorationPng());
export const pickAlbumImageFile = () => pick(api.cloudLink.pickAlbumImageFile());
export const pickAlbumVideoFile = () => pick(api.cloudLink.pickAlbumVideoFile());
export const pickWatermarkFile = () => pick(api.cloudLink.pickWatermarkFile());
